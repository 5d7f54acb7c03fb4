// However a move to another vault ends, the entry is there once, with its password.
import assert from 'node:assert/strict'
import { test } from 'node:test'

import { act, catchUp, join, newPeople, newTeam, runOf, standIn } from './people.mjs'
import { copiesOn, cutOff, hostsOf, mend } from './steps.mjs'

const table = 'cache_encrypted_host'

const addSecretHost = async person =>
  (
    await person.hosts.createHost(
      { name: 'web', host: '10.0.0.1', port: 22, username: 'root', authType: 'password', password: 'secret' },
      null,
    )
  ).id

/** In one batch. */
async function move(person, ids, teamId) {
  const { findAll, moving, resealedFor, runBatch } = person.records
  await person.rows.changeRows(runOf(person), async () => {
    const rows = await findAll(table, ids)
    await runBatch(
      await Promise.all(
        rows.map(async row =>
          moving(table, row, await resealedFor(teamId, table, row), teamId, { folderId: null }),
        ),
      ),
    )
  })
}

/** What the person sees of the host: its name, its team and its password. */
const seenOn = async person =>
  Promise.all(
    hostsOf(person).map(async ({ id, name, teamId }) => [
      name,
      teamId ?? null,
      (await person.call('host_get_data', { hostId: id, includePassword: true })).password,
    ]),
  )

test('a moved host keeps its id, and everybody in the new vault opens it', async t => {
  const [a, b] = await newPeople(t, 2)
  const teamId = await act(a, 'createTeam', 'Ops')
  await join(a, teamId, b)
  await catchUp(a, b)
  const id = await addSecretHost(a)
  await a.sync()
  await move(a, [id], teamId)
  await catchUp(a, b)
  const there = [['web', teamId, 'secret']]
  assert.deepEqual([await seenOn(a), await seenOn(b)], [there, there])
  assert.deepEqual(
    [hostsOf(b)[0].id, await a.sync()].map(x => x.kept ?? x),
    [id, 0],
  )

  await move(a, [id], null)
  await catchUp(a, b)
  assert.deepEqual([await seenOn(a), await seenOn(b)], [[['web', null, 'secret']], []])
})
