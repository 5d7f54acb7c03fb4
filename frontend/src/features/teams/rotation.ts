// A team gets a new key once somebody has left it.
import { callCommand } from '@/bridge'
import type { RotateTeamTekInput } from '@/bridge/commands.gen'

import { withRecordsAlone } from '../records/lock'
import { hasCode } from '../server/request'
import type { SyncRun } from '../sync/run'
import { noteEmails, prepareKeys, type PersonKeys } from '../transparency/own-keys'
import { reopenStoredTeam, storeTeam } from './keys'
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

async function rotateOnce(run: SyncRun, team: StoredTeam) {
  const { id: teamId } = team
  const own = await prepareKeys(run)
  const { stamp, keyChain, entries, members, encryptedPayload, payloadNonce } = await run.ask<Material>(
    teamPath(teamId, '/rekey-material'),
  )
  await noteEmails(run, members)

  // The back end uses the new key before the server has accepted it. Until then no record may be sealed with it, so
  // nothing else may change records.
  await withRecordsAlone(async () => {
    const rotated = await callCommand('tm_rotate_team_tek', {
      input: {
        teamId,
        entries,
        members,
        encryptedPayload,
        payloadNonce,
        keyChain,
        expectedUserId: run.userId,
        inviterEncryptedPrivateKey: own.encryptedPrivateKey,
        inviterPrivateKeyNonce: own.privateKeyNonce,
      },
    })
    try {
      await run.ask(teamPath(teamId, '/rotate'), { ...rotated, stamp })
    } catch (failure) {
      if (run.isCurrent) await reopenStoredTeam(team)
      throw failure
    }
    const { tekVersion, encryptedTek, tekNonce, keyLink } = rotated
    const next = {
      ...team,
      wrap: { encryptedTek, tekNonce, tekVersion },
      encryptedPayload: rotated.encryptedPayload,
      payloadNonce: rotated.payloadNonce,
      keyChain: [...keyChain, keyLink],
    }
    await storeTeam(run, next, team)
  })
}
