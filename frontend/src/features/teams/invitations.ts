// A team's key as it comes to this account: sealed by an invitation, or by somebody else's rotation.
import { callCommand, errorText } from '@/bridge'
import type { OwnKeyWrap } from '@/bridge/commands.gen'

import type { SyncRun } from '../sync/run'
import { noteEmails, prepareKeys, withNames, type PersonKeys } from '../transparency/own-keys'
import type { KeyChain } from './chain'
import type { Invitation } from './store'

export const teamPath = (teamId: string, rest = '') => `/api/teams/${encodeURIComponent(teamId)}${rest}`

interface JoinData {
  inviteBlob: string
  inviteBlobNonce: string
  inviter: PersonKeys
  keyChain: KeyChain
  encryptedPayload: string
  payloadNonce: string
}

async function joinData(run: SyncRun, teamId: string) {
  const own = await prepareKeys(run)
  const { inviteBlob, inviteBlobNonce, inviter, keyChain, encryptedPayload, payloadNonce } =
    await run.ask<JoinData>(teamPath(teamId, '/join-data'))
  await noteEmails(run, [inviter])
  const sealedKey = {
    teamId,
    inviteBlob,
    inviteBlobNonce,
    keyChain,
    inviteeEncryptedPrivateKey: own.encryptedPrivateKey,
    inviteePrivateKeyNonce: own.privateKeyNonce,
    inviterPublicKey: inviter.x25519PublicKey,
    inviterUserId: inviter.userId,
  }
  return { sealedKey, inviter, payload: { encryptedPayload, payloadNonce } }
}

export async function readInvitation(run: SyncRun, teamId: string): Promise<Invitation> {
  let inviter = 'Somebody'
  try {
    const data = await joinData(run, teamId)
    inviter = withNames(data.inviter).email || inviter
    const input = { ...data.sealedKey, ...data.payload }
    return { teamId, inviter, name: await callCommand('tm_decrypt_pending_invite_team_name', { input }) }
  } catch (failure) {
    return { teamId, inviter, failure: errorText(failure) }
  }
}

/**
 * Wraps the team's present key for this account and hands the wrapped key to the server. The team's key chain is
 * checked against the key that the account had before. Somebody who accepts an invitation had none: only then the chain
 * is trusted at first sight.
 */
export async function takeKey(
  run: SyncRun,
  teamId: string,
  trust: { anchor: OwnKeyWrap } | { trustOnFirstUse: true },
) {
  const { sealedKey, inviter, payload } = await joinData(run, teamId)
  const { encryptedTek, tekNonce, tekVersion } = await callCommand('km_accept_team_invite', {
    input: {
      ...sealedKey,
      ...trust,
      inviterSignedKeyList: inviter.signedKeyList,
      inviterKeyTransparency: inviter.keyTransparency,
    },
  })
  const wrap = { encryptedTek, tekNonce, tekVersion }
  await run.ask(teamPath(teamId, '/key'), wrap, { method: 'PUT' })
  return { wrap, keyChain: sealedKey.keyChain, ...payload }
}
