import assert from 'node:assert/strict'
import { test } from 'node:test'

import { catchUp, join, act, newPeople } from './people.mjs'
import { hostsOf, namesOn } from './steps.mjs'

const hostNamed = (person, name, teamId) =>
  hostsOf(person).find(host => host.name === name && (host.teamId ?? null) === teamId)

/** Gives the plan that was carried out. */
async function copy(person, wish) {
  const plan = await person.copyPlan.planCopy({ isMove: false, folderId: null, withSignIn: true, ...wish })
  return person.copying.runCopy(plan)
}

test('a host goes into a team with its jump host, and moves back out alone', async t => {
  const [a, b] = await newPeople(t, 2)
  const teamId = await act(a, 'createTeam', 'Ops')
  await join(a, teamId, b)
  const login = { port: 22, username: 'root', authType: 'password', password: 'secret' }
  const bastion = await a.hosts.createHost({ ...login, name: 'bastion', host: 'bastion.example' }, null)
  const web = await a.hosts.createHost(
    { ...login, name: 'web', host: '10.0.0.1', jumpHostIds: [bastion.id] },
    null,
  )
  await copy(a, { ids: [web.id], to: teamId, isMove: true })
  await catchUp(a, b)
  assert.deepEqual(namesOn(a), ['bastion', 'bastion', 'web'])
  assert.deepEqual(namesOn(b), ['bastion', 'web'])
  assert.deepEqual(hostNamed(b, 'web', teamId).jumpHostIds, [hostNamed(b, 'bastion', teamId).id])

  await copy(a, { ids: [web.id], to: null, isMove: true })
  await catchUp(a, b)
  assert.deepEqual(namesOn(b), ['bastion'])
  assert.deepEqual(hostNamed(a, 'web', null).jumpHostIds, [bastion.id])
})
