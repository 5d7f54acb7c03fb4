// People with a device each, at a stand-in that keeps a log.
import assert from 'node:assert/strict'
import { randomUUID } from 'node:crypto'
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join as joinPath } from 'node:path'

import { startStandIn } from '../window/stand-in.mjs'
import { newDevice } from './device.mjs'
import { addHost } from './steps.mjs'

const folder = mkdtempSync(joinPath(tmpdir(), 'stand-in-'))
process.on('exit', () => rmSync(folder, { recursive: true, force: true }))
export const standIn = await startStandIn('--log', `--state=${folder}`)
/** All that the server has of everybody. */
export const storedByServer = () => readFileSync(joinPath(folder, 'state.json'), 'utf8')
export const trust = JSON.stringify(await standIn.test('trust'))

export const runOf = person => person.engine.currentRun()

export async function newPeople(context, count, emailOf = () => `${randomUUID()}@example.org`) {
  context.after(() => standIn.test('lie', { lie: 'none' }))
  return Promise.all(
    Array.from({ length: count }, async (_, i) => {
      const email = emailOf(i)
      const person = Object.assign(await (await newDevice(context, standIn, trust)).signUpAs(email), {
        email,
      })
      await person.audits.runAudits(runOf(person))
      return person
    }),
  )
}

export const act = (person, action, ...args) => person.teamActions[action](runOf(person), ...args)
export const teamOn = (person, id) => person.teamStore.teamOf(id)
export const detailsOn = person => person.teamDetails.useTeamDetails.getState()
export const versionOn = async (person, teamId) =>
  (await person.call('tm_get_team_status', { teamId })).tekVersion

/** What each does on hearing from the server. */
export async function catchUp(...people) {
  for (const person of people) {
    await person.teamLoading.teamsOf(runOf(person)).loadTeams()
    assert.equal((await person.sync()).failure, '')
  }
}

export async function addTeamHost(person, teamId, name) {
  person.teamStore.chooseTeam(person.userId, teamId)
  return addHost(person, name)
}

export async function join(owner, teamId, person, role = 'maintainer') {
  await act(owner, 'invite', teamId, person.email, role)
  await act(person, 'acceptInvitation', teamId)
}

/** With a host "web" that all of them have. */
export async function newTeam(owner, ...others) {
  const teamId = await act(owner, 'createTeam', 'Ops')
  const hostId = await addTeamHost(owner, teamId, 'web')
  for (const person of others) await join(owner, teamId, person)
  await catchUp(owner, ...others)
  return { teamId, hostId }
}

/** The back end refuses with plain texts. */
export const failsWith = (promise, text) =>
  assert.rejects(promise, failure => (assert.match(failure.message ?? failure, text), true))
