// What a person does with teams. The server never decides who gets a team's key: only what the person asked for is
// signed.
import { callCommand } from '@/bridge'
import type { SignTeamAdminLinkInput, TeamKeyLink } from '@/bridge/commands.gen'
import { memberOf } from '@/bridge/readers'

import { isAtLeast, teamOf, type Role } from '../account/team-store'
import { hasCode, ServerError } from '../server/request'
import type { SyncRun } from '../sync/run'
import { ask } from '../sync/wire'
import { noteEmails, prepareKeys, type PersonKeys } from '../transparency/own-keys'
import { storingChain } from './cache'
import { headOf, lists, type KeyChain } from './chain'
import { takeKey, teamPath } from './invitations'
import { openTeam, pinChain } from './keys'
import { teamsOf } from './loading'
import { useTeamDetails } from './store'

type Change = SignTeamAdminLinkInput['change']

const loadedVersion = async (teamId: string) =>
  (await callCommand('tm_get_team_status', { teamId })).tekVersion

const sealName = (run: SyncRun, teamId: string, name: string) =>
  callCommand('tm_encrypt_team_payload', { teamId, name, createdAt: Date.now(), expectedUserId: run.userId })

/**
 * When the server's answer to a change is lost, the change may still have been made. So `isMade` looks for it in the
 * teams, which were read anew, and there is a failure only if it isn't there. Otherwise the person would try again, and
 * make a second team or be told that there is nothing to change.
 */
async function unlessMade(run: SyncRun, change: Promise<unknown>, isMade: () => boolean) {
  try {
    await change
  } catch (failure) {
    run.check()
    if (failure instanceof ServerError || !isMade()) throw failure
  }
}

/**
 * Tries a change again if another admin has just changed the team's key. The first try has ended with loading the teams
 * anew, and with them the new key.
 */
const withPresentKey = (change: () => Promise<void>) =>
  change().catch(failure => {
    if (!hasCode(failure, 'TEAM_KEY_CHANGED')) throw failure
    return change()
  })

const isListed = (teamId: string, userId: string) => {
  const chain = memberOf(useTeamDetails.getState().chains, teamId)
  return chain !== undefined && lists(headOf(chain), userId)
}

/** Gives the team's id, which is new at every try. */
export async function createTeam(run: SyncRun, name: string): Promise<string> {
  const id = crypto.randomUUID()
  await unlessMade(run, storeNewTeam(run, id, name), () => teamOf(id) !== undefined)
  return id
}

const storeNewTeam = (run: SyncRun, id: string, name: string) =>
  teamsOf(run).change(async () => {
    await prepareKeys(run)
    const { keyLink, ...sealedKey } = await callCommand('tm_generate_team_tek_passwordless', {
      teamId: id,
      expectedUserId: run.userId,
    })
    const wrap = { ...sealedKey, tekVersion: 1 }
    await callCommand('tm_load_team_key', { teamId: id, ...wrap, role: 'owner', keyChain: [keyLink] })
    try {
      const payload = await sealName(run, id, name)
      await run.ask('/api/teams', { id, ...payload, ...sealedKey, keyLink })
      await openTeam({ id, role: 'owner', wrap, ...payload, keyChain: [keyLink], policy: undefined })
    } catch (failure) {
      await callCommand('tm_unload_team_key', { teamId: id })
      throw failure
    }
  })

export const renameTeam = (run: SyncRun, teamId: string, name: string) =>
  withPresentKey(() =>
    teamsOf(run).change(async () => {
      const body = { ...(await sealName(run, teamId, name)), tekVersion: await loadedVersion(teamId) }
      await run.ask(teamPath(teamId), body, { method: 'PUT' })
    }),
  )

export async function invite(run: SyncRun, teamId: string, email: string, role: Role): Promise<void> {
  let invited = ''
  const send = () => sendInvitation(run, teamId, email, role, userId => (invited = userId))
  await unlessMade(run, withPresentKey(send), () => isListed(teamId, invited))
}

const sendInvitation = (
  run: SyncRun,
  teamId: string,
  email: string,
  role: Role,
  onFound: (userId: string) => void,
) =>
  teamsOf(run).change(async () => {
    const own = await prepareKeys(run)
    const person = await run
      .ask<PersonKeys>(`/api/teams/user-public-key?${new URLSearchParams({ teamId, email })}`)
      .catch(failure => {
        throw hasCode(failure, 'NO_SUCH_PERSON')
          ? new Error('Nobody with this email has set up velith on this server.')
          : failure
      })
    const { userId, signingPublicKey } = person
    // If the server answers with somebody who is a member, the invitation would replace that member's key and rights.
    if (isListed(teamId, userId)) throw new Error('This person is in the team already, or invited.')
    await noteEmails(run, [{ userId, email }])
    onFound(userId)
    const blob = await callCommand('km_create_team_invite_blob', {
      input: {
        teamId,
        inviterEncryptedPrivateKey: own.encryptedPrivateKey,
        inviterPrivateKeyNonce: own.privateKeyNonce,
        inviteePublicKey: person.x25519PublicKey,
        inviteeUserId: userId,
        inviteeSignedKeyList: person.signedKeyList,
        inviteeKeyTransparency: person.keyTransparency,
      },
    })
    const body = { userId, role, tekVersion: await loadedVersion(teamId), ...blob }
    await sendWithLink(run, teamId, '/members', body, {
      kind: 'grant',
      userId,
      signingPublicKey,
      admin: isAtLeast(role, 'admin'),
    })
  })

/** Also withdraws an invitation, and with the account's own id leaves the team. */
export function removeMember(run: SyncRun, teamId: string, userId: string, isDeclining = false) {
  const route = `/members/${encodeURIComponent(userId)}/remove`
  const removing = teamsOf(run).change(() =>
    sendWithLink(run, teamId, route, {}, { kind: 'revoke', userId }, isDeclining),
  )
  return unlessMade(run, removing, () =>
    userId === run.userId
      ? !teamOf(teamId) && !useTeamDetails.getState().invitations.some(one => one.teamId === teamId)
      : !isListed(teamId, userId),
  )
}

export const declineInvitation = (run: SyncRun, teamId: string) => removeMember(run, teamId, run.userId, true)

export const acceptInvitation = (run: SyncRun, teamId: string) =>
  teamsOf(run).change(() => takeKey(run, teamId, { trustOnFirstUse: true }))

/** Forgets what this device saw of the team before. Only for a team that was refused because of that. */
export const trustAsNewDevice = (run: SyncRun, teamId: string) =>
  teamsOf(run).change(() => callCommand('tm_forget_team_chain_pin', { teamId, expectedUserId: run.userId }))

const isSame = (wanted: Change, asked: Record<string, unknown> | undefined) =>
  Object.entries(wanted).every(([name, value]) => asked?.[name] === value)

/** Sends a change of the members, and signs its link of the key chain when the server asks for one. */
async function sendWithLink(
  run: SyncRun,
  teamId: string,
  route: string,
  body: object,
  wanted: Change,
  isDeclining = false,
) {
  const path = teamPath(teamId, route)
  const expectedUserId = run.userId
  const isOwn = wanted.userId === run.userId
  let keyLink: TeamKeyLink | undefined
  let keyChain: KeyChain = []
  for (let signed = 0; ; ++signed) {
    run.check()
    const answer = await ask(run.userId, path, { body: { ...body, keyLink } })
    if (answer.ok) break
    if (answer.body?.code !== 'KEY_LINK_REQUIRED' || signed === 3) throw new ServerError(path, answer)
    const { change, granteeSignedKeyList, granteeKeyTransparency } = answer.body
    if (!isSame(wanted, change))
      throw new Error('The server asked for another change than the one you made. Nothing was done.')
    keyChain = answer.body.keyChain
    keyLink = isDeclining
      ? await callCommand('tm_sign_own_chain_revoke', { input: { teamId, keyChain, expectedUserId } })
      : await callCommand('tm_sign_team_admin_link', {
          input: {
            teamId,
            keyChain,
            expectedUserId,
            change: wanted,
            granteeSignedKeyList,
            granteeKeyTransparency,
          },
        })
  }
  if (isOwn) return
  // Only the key chain says who is in the team. Without a new link nothing has changed, whatever the server answers.
  if (!keyLink) throw new Error('The server asked for no signature, so the members have not changed.')
  // The new chain is pinned before the team's key is replaced. The server hands out a chain for that replacement, and
  // could otherwise leave the removal out of it.
  keyChain = [...keyChain, keyLink]
  await run.write([storingChain(run.userId, teamId, keyChain)])
  await pinChain(run.userId, { id: teamId, keyChain })
}
