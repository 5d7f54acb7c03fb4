import { create } from 'zustand'

import { callCommand } from '@/bridge'
import type { Address } from '@/bridge/commands.gen'
import { reportFailure } from '@/ui/notices'

import { currentUserId, useAccount } from '../account/store'
import { needsLogin, rememberedLogin, rememberLogin } from '../hosts/remembered-logins'
import { addressesTo, routeOf } from '../hosts/route'
import { hostTable, updateHost, useHosts } from '../hosts/store'
import type { Host } from '../hosts/types'
import { withRecords } from '../records/lock'
import { find, pickSealed, seal } from '../records/records'
import { agentOpening, agentTabs } from '../session/agent-tabs'
import { useSessionStore } from '../session/store'
import type { SessionState } from '../session/types'
import { createEntry, kindOf, updateEntry, usableEntry, useVault, type Entry } from '../records/vault-store'

export interface Asked {
  /** Where the connection leads: the host itself, or one behind it. */
  target: Host
  /** What was typed for other hosts on the way there. */
  others: Login[]
  /**
   * The host as it was when the question was asked. If its address or login changes before the answer, the answer is
   * refused.
   */
  host: Host
  username: string
  /** The host has refused what was tried. */
  wasRefused: boolean
  /** The key that the host has refused. */
  refusedKey: string | undefined
  /** The key that the host has accepted, after which it wants a password as well. */
  acceptedKey: Entry | undefined
  /**
   * Where the login is stored that the answer may replace. Undefined for a login of a team, which nobody replaces by a
   * password of their own.
   */
  storedIn: Entry | 'host' | undefined
  keep: boolean
}

export interface Login extends Pick<Asked, 'host' | 'target' | 'others' | 'storedIn'> {
  identityId?: string
  username: string
  password: string
  /** The key that is offered before the password. */
  key?: Entry | undefined
  /** Whether the login is to serve the next time too, in place of the stored one if there is one. */
  keep: boolean
}

/** Asks with what to sign in to a host. */
export interface Question {
  host: Host
  target: Host
  /** What somebody has typed or chosen for this attempt. */
  login?: Login | undefined
  refusal?: {
    /** The identity that stood in for the host's own login. */
    identityId: string | undefined
    /** Its key was right, and a password is wanted as well. */
    acceptedKey?: boolean
  }
}

interface AskedInTab extends Asked {
  /** Where the target led when the person chose to connect to it. If it leads elsewhere by the answer, nothing connects. */
  destination: Address[]
}

/** The tabs that wait for somebody to say with what to sign in, by their ids. */
export const useLogins = create<{ asked: Readonly<Record<string, AskedInTab>> }>(() => ({ asked: {} }))

export async function questionFor({ host, target, login, refusal }: Question): Promise<Asked> {
  if (refusal) await forgetForNow(host.id)
  const logins = allTyped(login)
  const typed = logins.find(login => login.host.id === host.id)
  const identity = await usualIdentity(host)
  const key = refusal && (typed?.key ?? keyOf(host, refusal.identityId))
  const storedIn = identity ?? (needsLogin(host) ? undefined : 'host')
  return {
    host,
    target,
    others: logins.filter(login => login !== typed),
    username: typed?.username || identity?.username || host.username,
    wasRefused: refusal !== undefined && !(refusal.acceptedKey && !typed),
    refusedKey: refusal?.acceptedKey ? undefined : key?.label,
    acceptedKey: refusal?.acceptedKey ? key : undefined,
    storedIn: (identity ?? host).teamId ? undefined : storedIn,
    keep: typed?.keep ?? false,
  }
}

/** The logins that were typed for all hosts of one attempt. */
const allTyped = (login: Login | undefined) => (login ? [login, ...login.others] : [])

/**
 * The typed logins that are to be kept and haven't worked yet, by the ids of their tabs. An attempt can be cancelled or
 * fail before the host has judged its login, and the next one goes on with it.
 */
const untried = new Map<string, Login>()

/** What was typed for the tab's last attempt, unless its host has changed since: then the person is asked again. */
export function loginToRetry(tabId: string): Login | undefined {
  const login = untried.get(tabId)
  return allTyped(login).every(({ host }) => isUnchanged(host)) ? login : undefined
}

/** Has the login serve the next attempt of the tab. Gives it with the entry that was made for it, if there is one. */
export async function loadLogin(tabId: string, typed: Login): Promise<Login> {
  untried.delete(tabId)
  // Whoever lets an agent through a jump host hasn't let it work there.
  const isForAgents = agentOpening(tabId) !== undefined && typed.host.id === typed.target.id
  if (isForAgents) agentTabs.get(tabId)!.isSignedInForAgent = true
  const identityId = await identityFor(typed, isForAgents)
  const login = typed.keep && !typed.storedIn ? { ...typed, identityId } : typed
  const [first, ...others] = allTyped(login).filter(({ keep }) => keep)
  if (first) untried.set(tabId, { ...first, others })
  return login
}

export async function askForLogin(
  tabId: string,
  about: Question,
  destination = addressesTo(about.target, useHosts.getState().hosts),
) {
  untried.delete(tabId)
  const question = { ...(await questionFor(about)), destination }
  useLogins.setState(({ asked }) => ({ asked: { ...asked, [tabId]: question } }))
}

export const forgetLogin = (tabId: string) =>
  useLogins.setState(({ asked: { [tabId]: _, ...asked } }) => ({ asked }))

const ownIdentity = (host: Host) =>
  host.authType === 'identity' ? usableEntry(host, host.identityId)?.entryId : undefined

/** The key that the host is offered, by its own record or by the identity that stands in. */
function keyOf(host: Host, identityId = ownIdentity(host)): Entry | undefined {
  const { entries } = useVault.getState()
  if (identityId) return entries.get(entries.get(identityId)?.sshKeyId ?? '')
  if (host.authType === 'publicKey') return usableEntry(host, host.sshKeyId)
  return host.authType === 'fido2Key' ? usableEntry(host, host.fido2KeyId) : undefined
}

/**
 * The identity that signs in to the host in place of what its record says. Agents get none that somebody has typed for
 * now in a tab of their own, unless it is for the host's usual user: whoever lets agents do something as that user hasn't
 * let them do it as root.
 */
export async function chosenIdentity(host: Host, isForAgent = false): Promise<string | undefined> {
  const typed = forNow.get(host.id)
  if (!typed || typed.loginDigest !== host.loginDigest || !(await isLoaded(host, typed)))
    return rememberedLogin(host)
  const mayServe = !isForAgent || typed.isForAgents || typed.username === (await usualUser(host))
  return mayServe ? typed.identityId : rememberedLogin(host)
}

/**
 * Whether the back end still has what was typed here. Another window loads what is typed there under the same id: whoever
 * signed in as anna in this one must not come in as root because of that.
 */
async function isLoaded({ id }: Host, { identityId, username }: LoginForNow): Promise<boolean> {
  if (identityId !== onceId(id)) return true
  const loaded = callCommand('vm_get_entry_data', { entryId: identityId, includeSensitive: false })
  return loaded.then(
    ({ metadata }) => metadata.username === username,
    () => false,
  )
}

const usualIdentity = async (host: Host) =>
  useVault.getState().entries.get((await rememberedLogin(host)) ?? ownIdentity(host) ?? '')

const usualUser = async (host: Host) => (await usualIdentity(host))?.username || host.username

/** The first host on the way for which there is no login: neither stored, nor remembered, nor typed. */
export async function firstWithoutLogin(target: Host, isForAgent = false): Promise<Host | undefined> {
  const { hosts } = useHosts.getState()
  for (const id of routeOf(target, hosts)) {
    const host = hosts.get(id)
    const isForThem = isForAgent && id === target.id
    if (host && needsLogin(host) && !(await chosenIdentity(host, isForThem))) return host
  }
  return undefined
}

/**
 * The identities that sign in to the jump hosts in place of what their records say. The digests show the back end for
 * which state of the records they were chosen.
 */
export async function chosenOnRoute(host: Host, identityId: string | undefined) {
  const { hosts } = useHosts.getState()
  const identityIds = new Map<string, string>()
  const loginDigests = new Map(identityId ? [[host.id, host.loginDigest]] : [])
  for (const id of routeOf(host, hosts).slice(0, -1)) {
    const jumpHost = hosts.get(id)
    const chosen = jumpHost && (await chosenIdentity(jumpHost))
    if (!chosen) continue
    identityIds.set(id, chosen)
    loginDigests.set(id, jumpHost.loginDigest)
  }
  return {
    jumpOverrideIdentityIds: Object.fromEntries(identityIds),
    loginDigests: Object.fromEntries(loginDigests),
  }
}

const isUnchanged = ({ id, loginDigest }: Host) =>
  useHosts.getState().hosts.get(id)?.loginDigest === loginDigest

/**
 * Fails when the host's address or login has changed since somebody typed or chose a login for it: that must not go
 * elsewhere.
 */
function requireUnchanged(host: Host) {
  if (!isUnchanged(host))
    throw new Error(`The address or login of "${host.name}" was changed meanwhile. Try again.`)
}

const identityOf = ({ host, username, password, key }: Login) => ({
  label: `${username}@${host.name}`,
  username,
  password,
  ...(key && { sshKeyId: key.entryId }),
})

/**
 * The key of the host's own login. After a refusal it still goes ahead of the typed password: once somebody has put it
 * on the server, it signs in, also when the server takes no passwords any more.
 */
async function ownKey(host: Host): Promise<Entry | undefined> {
  const key = keyOf(host, await rememberedLogin(host))
  return key && kindOf(key) === 'ssh-key' ? key : undefined
}

/** Gives the identity that signs in. What isn't to be remembered lives in the back end alone. */
export async function identityFor(login: Login, isForAgents = false): Promise<string> {
  const { host, keep, storedIn } = login
  requireUnchanged(host)
  await forgetForNow(host.id)
  if (keep && !storedIn) {
    const identityId =
      login.identityId ?? (await createEntry('identity', identityOf(login), { teamId: null })).entryId
    await rememberLogin(host, identityId)
    return identityId
  }
  const id = login.identityId ?? onceId(host.id)
  if (!login.identityId) {
    const typed = identityOf({ ...login, key: login.key ?? (await ownKey(host)) })
    const sealed = await seal(id, { type: 'identity', ...typed, createdAt: Date.now(), schemaVersion: 1 })
    await callCommand('vm_load_identity_entry', {
      encryptedEntry: { id, ...pickSealed(sealed), teamId: null, personalWorkspaceId: currentUserId() },
    })
  }
  const username = login.identityId
    ? useVault.getState().entries.get(login.identityId)?.username
    : login.username
  forNow.set(host.id, { identityId: id, loginDigest: host.loginDigest, username, isForAgents })
  return id
}

/**
 * Stores the logins that are to be kept. Called only once they have worked: what is stored is never replaced by a
 * guess.
 */
export const saveLogins = (login: Login | undefined) => allTyped(login).forEach(saveLogin)

function saveLogin(login: Login) {
  const { host, identityId, username, password, key, keep, storedIn } = login
  if (!keep || !storedIn) return
  const save = async () => {
    requireUnchanged(host)
    const row = await (storedIn === 'host'
      ? find(hostTable, host.id)
      : find('cache_encrypted_identity', storedIn.entryId))
    // The host or identity was moved into a team meanwhile, where everybody would read the password.
    if (row.teamId)
      return rememberLogin(
        host,
        identityId ?? (await createEntry('identity', identityOf(login), { teamId: null })).entryId,
      )
    if (!identityId && storedIn !== 'host') return updateEntry(storedIn, { username, password })
    if (!identityId && key) {
      const { entryId } = await createEntry('identity', identityOf(login), { teamId: null })
      return updateHost(host.id, { authType: 'identity', identityId: entryId, password: null }, host)
    }
    if (!identityId) return updateHost(host.id, { authType: 'password', username, password }, host)
    if (needsLogin(host) || (await rememberedLogin(host))) return rememberLogin(host, identityId)
    return updateHost(host.id, { authType: 'identity', identityId, password: null }, host)
  }
  // Nothing can move between the look at the row and the change of it.
  withRecords(save).catch(reportFailure('Could not save the sign-in'))
}

/**
 * The identities that sign in to hosts for now, without being remembered, by the hosts' ids. One holds as long as a tab or
 * a port forward leads to its host, or through it, and the host's address and login stay the same.
 */
const forNow = new Map<string, LoginForNow>()

interface LoginForNow {
  identityId: string
  loginDigest: string
  username: string | undefined
  /** Whether it was typed for an agent's terminal. */
  isForAgents: boolean
}

/**
 * The id of an identity that was typed for this host and isn't stored. It is always the same for a host: by this id the
 * back end remembers that the person has agreed to send such a login to the host's server. No teammate's record can have
 * an id with a colon. Otherwise such a record could take the login's place, and the next terminal would be a teammate's.
 */
const onceId = (hostId: string) => `once:${hostId}`

async function forgetForNow(hostId: string) {
  const entryId = forNow.get(hostId)?.identityId
  forNow.delete(hostId)
  if (entryId === onceId(hostId)) await callCommand('vm_unload_entry', { entryId }).catch(() => {})
}

/**
 * Agents lose what somebody has typed for them where they have no share any more: who shares the host anew does so for
 * its usual user.
 */
export function endAgentLogins(isShared: (hostId: string) => boolean) {
  for (const [hostId, typed] of forNow) typed.isForAgents &&= isShared(hostId)
}

/** The user whose login somebody has typed for agents on this host. */
export function userTypedForAgents({ id, loginDigest }: Host): string | undefined {
  const typed = forNow.get(id)
  return typed?.isForAgents && typed.loginDigest === loginDigest ? typed.username : undefined
}

/** The hosts whose ports are forwarded. If the connection is lost, the back end signs in again with what was typed. */
let forwarding: readonly string[] = []

/** Whether the way to one of the targets leads to the host, or through it. */
function isOnWayTo(targetIds: readonly string[], hostId: string) {
  const { hosts } = useHosts.getState()
  return targetIds.some(targetId => {
    const target = hosts.get(targetId)
    return targetId === hostId || (target && routeOf(target, hosts).includes(hostId))
  })
}

const targetsOf = ({ tabs }: SessionState) =>
  Object.values(tabs).flatMap(tab => (tab.type === 'welcome' ? [] : (tab.hostId ?? [])))

function forgetUnusedLogin(hostId: string) {
  const typed = forNow.get(hostId)
  if (!typed || isOnWayTo(targetsOf(useSessionStore.getState().state), hostId)) return
  typed.isForAgents = false // forwards are the person's
  if (!isOnWayTo(forwarding, hostId)) void forgetForNow(hostId)
}

export const noteForwarding = (hostIds: readonly string[]) => void (forwarding = hostIds)

/** Called when forwards end, which may have been all that still used these logins. */
export function forgetUnusedLogins(targetId: string) {
  const { hosts } = useHosts.getState()
  const target = hosts.get(targetId)
  for (const id of target ? routeOf(target, hosts) : [targetId]) forgetUnusedLogin(id)
}

useSessionStore.subscribe(({ getTab }, before) => {
  for (const tabId of untried.keys())
    if ((getTab(tabId)?.status ?? 'connected') === 'connected') untried.delete(tabId)
  for (const hostId of forNow.keys())
    if (isOnWayTo(targetsOf(before.state), hostId)) forgetUnusedLogin(hostId)
})

// The logins in `forNow` end when the host's address or login changes, also when another device or a teammate has
// changed it.
useHosts.subscribe(({ hosts }) => {
  for (const [hostId, { loginDigest }] of forNow)
    if ((hosts.get(hostId)?.loginDigest ?? loginDigest) !== loginDigest) void forgetForNow(hostId)
})

// With the account, the back end has also dropped the identities in `forNow`.
useAccount.subscribe((now, before) => {
  if (now.account?.userId === before.account?.userId) return
  forNow.clear()
  untried.clear()
})
