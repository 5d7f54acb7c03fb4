// A team gets a new key once somebody has left it.
import { callCommand } from '@/bridge'
import type { RotateTeamTekInput } from '@/bridge/commands.gen'

import { withRecordsAlone } from '../records/lock'
import { hasCode } from '../server/request'
import type { SyncRun } from '../sync/run'
import { noteEmails, prepareKeys, type PersonKeys } from '../transparency/own-keys'
import { openTeam, reopenStoredTeam, storeTeam } from './keys'
import type { StoredTeam } from './cache'
import type { KeyChain } from './chain'
import { teamPath } from './invitations'

type Material = Pick<RotateTeamTekInput, 'entries' | 'encryptedPayload' | 'payloadNonce'> & {
  members: (RotateTeamTekInput['members'][number] & Pick<PersonKeys, 'email'>)[]
  stamp: number
  keyChain: KeyChain
}

/** Replaces the team's key. Begins again when the team has changed meanwhile. */
export async function rotate(run: SyncRun, team: StoredTeam, tries = 3): Promise<void> {
  try {
    await rotateOnce(run, team)
  } catch (failure) {
    if (!hasCode(failure, 'CONFLICT') || tries === 1) throw failure
    await rotate(run, team, tries - 1)
  }
}

/**
 * What can't be read in an entry has become null, and the back end would refuse all of them. So it gets empty texts: whoever
 * wrote the entry could otherwise keep the team from getting a new key, also once they are removed.
 */
const withoutNulls = (entry: Material['entries'][number]) =>
  Object.fromEntries(Object.entries(entry).map(([name, value]) => [name, value ?? ''])) as typeof entry

async function rotateOnce(run: SyncRun, team: StoredTeam) {
  const { id: teamId } = team
  const own = await prepareKeys(run)
  const { stamp, keyChain, entries, members, encryptedPayload, payloadNonce } = await run.patiently(timeout =>
    run.ask<Material>(teamPath(teamId, '/rekey-material'), undefined, { timeout }),
  )
  await noteEmails(run, members)

  // The back end uses the new key at once, but the server may refuse it. So the team has its present key again before
  // anybody can seal a record. While the server is asked, records aren't locked: it may take its time.
  const rotated = await withRecordsAlone(async () => {
    const rotated = await callCommand('tm_rotate_team_tek', {
      input: {
        teamId,
        entries: entries.map(withoutNulls),
        members,
        encryptedPayload,
        payloadNonce,
        keyChain,
        expectedUserId: run.userId,
        inviterEncryptedPrivateKey: own.encryptedPrivateKey,
        inviterPrivateKeyNonce: own.privateKeyNonce,
      },
    })
    await reopenStoredTeam(team)
    return rotated
  })
  await run.patiently(timeout => run.ask(teamPath(teamId, '/rotate'), { ...rotated, stamp }, { timeout }))
  const { tekVersion, encryptedTek, tekNonce, keyLink } = rotated
  const next = {
    ...team,
    wrap: { encryptedTek, tekNonce, tekVersion },
    encryptedPayload: rotated.encryptedPayload,
    payloadNonce: rotated.payloadNonce,
    keyChain: [...keyChain, keyLink],
  }
  await withRecordsAlone(async () => {
    await openTeam(next)
    await storeTeam(run, next, team)
  })
}
