import { callCommand, listenEvent } from '@/bridge'
import type { HostKeyQuestion, HostKeyTrusted, JumpProgress, PasswordServed } from '@/bridge/commands.gen'
import {
  failedJumpHost,
  hasAcceptedKey,
  lacksLogin,
  saidWithRefusal,
  wantsKey,
  wasRefused,
  wasTurnedAway,
} from '@/bridge/failure-texts'
import { reportFailure } from '@/ui/notices'

import { currentUserId } from '../account/store'
import { upsertFingerprint } from '../fingerprints/store'
import { routeOf } from '../hosts/route'
import { signInIdOf } from '../hosts/sign-in-id'
import { placeHosts, updateHost, useHosts } from '../hosts/store'
import type { Host } from '../hosts/types'
import { ask as askPerson, dropPromptsOf, type Answer, type Question as Prompted } from '../prompts/store'
import { recordEntryUse, useVault } from '../records/vault-store'
import { agentOfConnection } from '../session/agent-tabs'
import { forgetTyped, loginsTo, type Question } from './logins'
import { canWrite, teamIdsWhere } from '../account/team-store'

const ignore = () => {}

/** What every command takes that connects to a host, with what `loginsTo` tells besides. */
export async function connectInput(host: Host, connectionId: string, isForAgent = false) {
  const { logins, ...found } = await loginsTo(host, isForAgent)
  const hardwareKeyTeamIds = teamIdsWhere(policy => policy?.hardwareKeysOnly ?? true)
  return { ...found, input: { hostEntryId: host.id, connectionId, ...logins, hardwareKeyTeamIds } }
}

export type Found = Awaited<ReturnType<typeof connectInput>>

/** What the person is to know of a host that took the password of a login and not its key. */
function passwordText({ hostName, username, keyId, fault }: PasswordServed) {
  const key = `key "${useVault.getState().entries.get(keyId)?.label ?? 'unknown'}"`
  return fault === 'refused'
    ? `${hostName} refused the ${key} for "${username}" and took the password.`
    : `The ${key} could not be opened, so ${hostName} took the password.`
}

/** Puts the questions of a connection to the person. It signs in to the host with that name now. */
function listenToQuestions(connectionId: string, hostName: () => string) {
  const ask = <Given extends Answer>(question: Prompted, tell: (answer: Given) => unknown) =>
    void askPerson<Given>(connectionId, question, agentOfConnection(connectionId))
      .then(answer => answer !== undefined && tell(answer))
      .catch(reportFailure('Could not answer'))
  const askAboutKey = ({ payload: key }: { payload: HostKeyQuestion }) =>
    ask({ about: 'hostKey', key }, (accept: boolean) =>
      callCommand('ssh_confirm_fingerprint', { connectionId, accept, hostId: key.hostId }),
    )
  return [
    listenEvent(`ssh-fingerprint-question-${connectionId}`, askAboutKey),
    listenEvent(`ssh-fingerprint-mismatch-${connectionId}`, askAboutKey),
    listenEvent('fido2-pin-required', ({ payload: { sessionId, promptId, ...pin } }) => {
      if (sessionId === connectionId)
        ask({ about: 'pin', hostName: hostName(), pin }, (pin: string | false) =>
          callCommand('fido2_answer_pin_prompt', { sessionId, promptId, pin: pin || null }),
        )
    }),
    listenEvent('fido2-touch-required', ({ payload: touch }) => {
      if (touch.sessionId === connectionId)
        ask({ about: 'touch', hostName: hostName(), touch }, () => cancelAttempt(connectionId))
    }),
  ]
}

/** Runs a command that connects, and meanwhile puts its questions to the person. */
export async function attend<T>(
  host: Host,
  connectionId: string,
  connect: () => Promise<T>,
  tell: { step?: (step: JumpProgress) => void; passwordServed?: (text: string) => void },
): Promise<T> {
  let hostName = host.name
  const listeners = [
    listenEvent('ssh-jump-progress', ({ payload: step }) => {
      if (step.connectionId !== connectionId) return
      hostName = step.hostName
      if (step.stage === 'signedIn') dropPromptsOf(connectionId) // the jump host's security key was touched
      tell.step?.(step)
    }),
    listenEvent('ssh-password-served', ({ payload }) => {
      if (payload.connectionId === connectionId) tell.passwordServed?.(passwordText(payload))
    }),
    ...listenToQuestions(connectionId, () => hostName),
    ...routeOf(host, useHosts.getState().hosts).flatMap(id => [
      listenEvent(`ssh-fingerprint-saved-${id}`, ({ payload }) => void storeTrustedKey(payload)),
      listenEvent(`ssh-fingerprint-updated-${id}`, ({ payload }) => void storeTrustedKey(payload)),
    ]),
  ]
  try {
    await Promise.all(listeners)
    return await connect()
  } finally {
    for (const listener of listeners) void listener.then(release => release()).catch(ignore)
    dropPromptsOf(connectionId)
  }
}

/** Stores a newly trusted host key in the vault, for other devices and for backups. The back end knows it already. */
async function storeTrustedKey({ hostId, hostname, port, keyType, fingerprint }: HostKeyTrusted) {
  if (!canWrite(useHosts.getState().hosts.get(hostId)?.teamId)) return
  try {
    const host = await updateHost(hostId, {})
    await upsertFingerprint({
      userId: currentUserId(),
      teamId: host.teamId,
      hostname,
      port,
      fingerprint,
      algorithm: 'SHA256',
      hostName: host.name,
      username: host.username,
      hostKeyType: keyType,
      hostEntryId: hostId,
    })
  } catch (failure) {
    console.error('[Connecting] Could not keep the host key:', failure)
  }
}

/** Cancels an attempt and drops its questions. It is no failure when the attempt has ended already. */
export function cancelAttempt(connectionId: string) {
  dropPromptsOf(connectionId)
  callCommand('ssh_cancel_connection', { connectionId }).catch(ignore)
}

/**
 * Notes when the host, its jump hosts and what it signed in with were used last: its own entries, unless another
 * identity was chosen.
 */
export function recordUse(host: Host, identityId: string | undefined) {
  const { hosts } = useHosts.getState()
  const ids = routeOf(host, hosts).filter(id => hosts.has(id))
  const lastUsedAt = Date.now()
  // In a new tab the host that was used last comes first, and not what merely led there.
  for (const id of ids)
    placeHosts([id], { lastUsedAt: id === host.id ? lastUsedAt : lastUsedAt - 1 }).catch(ignore)
  recordEntryUse(identityId ?? signInIdOf(host), lastUsedAt).catch(ignore)
}

/** The host that a failure is about: the one where the connection leads, or one on the way. */
export function hostOfFailure(target: Host, failure: string): Host {
  const { hosts } = useHosts.getState()
  const position = failedJumpHost(failure)
  return hosts.get((position && routeOf(target, hosts)[position - 1]) || '') ?? target
}

/**
 * The question with what to sign in, after a failure that a login can mend. Where the host has said more than no, the
 * person reads that first. What they had typed is forgotten then too, so that another try asks and doesn't repeat it.
 */
export function questionAfter(target: Host, failure: string, tried: Found | undefined): Question | undefined {
  const host = hostOfFailure(target, failure)
  if (lacksLogin(failure)) return { host, target }
  const { overrideIdentityId, jumpOverrideIdentityIds } = tried?.input ?? {}
  const identityId = host.id === target.id ? overrideIdentityId : jumpOverrideIdentityIds?.[host.id]
  // Whoever can't edit the host and its key can still choose an identity of their own, and so can who has done so.
  const isOwnChoice = host.teamId !== null && useVault.getState().entries.has(identityId ?? '')
  const lacksKey = wantsKey(failure) && (!canWrite(host.teamId) || isOwnChoice)
  if (!wasRefused(failure) && !lacksKey) {
    if (identityId && wasTurnedAway(failure)) forgetTyped(host.id, identityId).catch(ignore)
    return undefined
  }
  const login = tried?.typed.find(login => login.host.id === host.id)
  const reason = { lacksKey, acceptedKey: hasAcceptedKey(failure), said: saidWithRefusal(failure) }
  return { host, target, refusal: { identityId, login, ...reason } }
}
