import { create } from 'zustand'

import { callCommand } from '@/bridge'
import type { Address, TypedLogin } from '@/bridge/commands.gen'
import { reportFailure } from '@/ui/notices'

import { useAccount } from '../account/store'
import {
  addressHash,
  approveLogins,
  likelyIdentity,
  loginOf,
  needsLogin,
  rememberedLogin,
  rememberLogin,
  typedLogins,
} from '../hosts/remembered-logins'
import { addressesTo, routeOf } from '../hosts/route'
import { signInIdOf } from '../hosts/sign-in-id'
import { hostTable, updateHost, useHosts } from '../hosts/store'
import type { Host } from '../hosts/types'
import { withRecords } from '../records/lock'
import { find } from '../records/records'
import { agentOpening } from '../session/agent-tabs'
import { createEntry, kindOf, updateEntry, usableEntry, useVault, type Entry } from '../records/vault-store'

/** What the host has refused of what was tried. */
export interface Refusal {
  /** `passwordAlone`: the host wants a key. `expiredKey`: its certificate has run out, which no server tells. */
  of: 'login' | 'passwordAlone' | 'passwordAfterKey' | 'key' | 'expiredKey'
  /** The name of the key that was offered. */
  key: string | undefined
  /** What the host has said to it. */
  said: string | undefined
}

export interface Asked {
  /** Where the connection leads: the host itself, or one behind it. */
  target: Host
  /**
   * The host as it was when the question was asked. If its address or login changes before the answer, the answer is
   * refused.
   */
  host: Host
  /** Whether the login is for agents. Whoever lets an agent through a jump host hasn't let it work there. */
  isForAgents: boolean
  /** The identity that is chosen already. */
  likely: string | undefined
  username: string
  refusal: Refusal | undefined
  /** The key that the host has accepted, after which it wants a password as well. */
  acceptedKey: Entry | undefined
  /**
   * Where the login is stored that the answer may replace. Undefined for a login of a team, which nobody replaces by a
   * password of their own.
   */
  storedIn: Entry | 'host' | undefined
  keep: boolean
}

export interface Login extends Pick<Asked, 'host' | 'isForAgents' | 'target' | 'storedIn'> {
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
  refusal?: {
    /** The identity that stood in for the host's own login. */
    identityId: string | undefined
    /** What somebody had typed or chosen for it. */
    login?: Login | undefined
    lacksKey?: boolean
    said?: string | undefined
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

/** One that is valid for ever has an end below 0. */
const hasExpired = ({ certValidBefore: end = -1 }: Entry) => end >= 0 && end * 1000 < Date.now()

function refusedOf({ acceptedKey, lacksKey }: NonNullable<Question['refusal']>, key?: Entry): Refusal['of'] {
  if (key?.label) return acceptedKey ? 'passwordAfterKey' : hasExpired(key) ? 'expiredKey' : 'key'
  return lacksKey ? 'passwordAlone' : 'login'
}

export async function questionFor({ host, target, refusal }: Question, isForAgent = false): Promise<Asked> {
  const refusedId = refusal?.identityId
  const typed = refusal?.login
  if (refusedId) await callCommand('vm_forget_login', { hostId: host.id, identityId: refusedId })
  if (typed) untried.delete(host.id)
  const identity = await usualIdentity(host)
  const key = refusal && (typed?.key ?? keyOf(host, refusedId))
  const storedIn = identity ?? (needsLogin(host) ? undefined : 'host')
  return {
    host,
    isForAgents: isForAgent && host.id === target.id,
    target,
    likely: refusal ? undefined : await likelyIdentity(host),
    username: typed?.username || identity?.username || host.username,
    refusal:
      refusal && (typed || !refusal.acceptedKey)
        ? { of: refusedOf(refusal, key), key: key?.label, said: refusal.said }
        : undefined,
    acceptedKey: refusal?.acceptedKey ? key : undefined,
    storedIn: (identity ?? host).teamId ? undefined : storedIn,
    keep: typed?.keep ?? false,
  }
}

/**
 * What somebody has typed or chosen in this window, by the ids of the hosts, until its host has judged it. An attempt can
 * be cancelled or fail before that, and the next one goes on with it.
 */
const untried = new Map<string, Login>()

export async function askForLogin(
  tabId: string,
  about: Question,
  destination = addressesTo(about.target, useHosts.getState().hosts),
) {
  const question = { ...(await questionFor(about, agentOpening(tabId) !== undefined)), destination }
  useLogins.setState(({ asked }) => ({ asked: { ...asked, [tabId]: question } }))
}

export const dropQuestion = (tabId: string) =>
  useLogins.setState(({ asked: { [tabId]: _, ...asked } }) => ({ asked }))

const ownIdentity = (host: Host) =>
  host.authType === 'identity' ? usableEntry(host, host.identityId)?.entryId : undefined

/** The key that the host is offered, by its own record or by the identity that stands in. */
function keyOf(host: Host, identityId = ownIdentity(host)): Entry | undefined {
  const { entries } = useVault.getState()
  if (identityId) return entries.get(entries.get(identityId)?.sshKeyId ?? '')
  return usableEntry(host, signInIdOf(host))
}

const usualIdentity = async (host: Host) =>
  useVault.getState().entries.get((await rememberedLogin(host)) ?? ownIdentity(host) ?? '')

/**
 * The identity that signs in to the host in place of what its record says. Of what somebody has typed for themselves,
 * agents get only a login of the host's usual user: whoever lets agents do something as that user hasn't let them do it
 * as root.
 */
async function chosenIdentity(host: Host, typed: TypedLogin[], isForAgent: boolean) {
  const logins = typed.filter(({ hostId, isStored }) => hostId === host.id && !isStored)
  const forAgents = isForAgent && logins.find(({ isForAgents }) => isForAgents)
  if (forAgents) return forAgents.identityId
  const own = logins.find(({ isForAgents }) => !isForAgents)
  const isUsual = async () => own?.username === ((await usualIdentity(host))?.username || host.username)
  return own && (!isForAgent || (await isUsual())) ? own.identityId : rememberedLogin(host)
}

/**
 * The identities that sign in on the way to a host in place of what the records say, and the first host there for which
 * there is no login: neither stored, nor remembered, nor typed. The digests show the back end for which state of the
 * records the identities were chosen. `typed` are those that were typed or chosen in this window and are yet to be tried.
 */
export async function loginsTo(target: Host, isForAgent: boolean) {
  const { hosts } = useHosts.getState()
  const route = routeOf(target, hosts).flatMap(id => hosts.get(id) ?? [])
  const kept = await typedLogins(route)
  const chosen = new Map<Host, string>()
  for (const host of route) {
    const identityId = await chosenIdentity(host, kept, isForAgent && host.id === target.id)
    if (identityId) chosen.set(host, identityId)
  }
  const identityIds = Object.fromEntries(Array.from(chosen, ([{ id }, identityId]) => [id, identityId]))
  const { [target.id]: overrideIdentityId, ...jumpOverrideIdentityIds } = identityIds
  const typed = kept.flatMap(({ hostId, isForAgents, identityId }) => {
    const login = identityId === identityIds[hostId] ? untried.get(hostId) : undefined
    return login?.isForAgents === isForAgents ? login : []
  })
  return {
    lacking: route.find(host => needsLogin(host) && !chosen.has(host)),
    typed,
    logins: {
      overrideIdentityId,
      jumpOverrideIdentityIds,
      loginDigests: Object.fromEntries(Array.from(chosen.keys(), host => [host.id, host.loginDigest])),
    },
  }
}

/**
 * The key of the host's own login. After a refusal it still goes ahead of the typed password: once somebody has put it
 * on the server, it signs in, also when the server takes no passwords any more.
 */
async function ownKey(host: Host): Promise<Entry | undefined> {
  const key = keyOf(host, await rememberedLogin(host))
  return key && kindOf(key) === 'ssh-key' ? key : undefined
}

/** Has a login serve its host until the vault is locked, in all windows. The back end refuses it for a changed host. */
export async function keepLogin(login: Login): Promise<void> {
  const { host, isForAgents, identityId, password, key = await ownKey(host) } = login
  const username = useVault.getState().entries.get(identityId ?? '')?.username ?? login.username
  const typed = identityId ? { identityId } : { password, sshKeyId: key?.entryId }
  await callCommand('vm_keep_login', {
    input: {
      hostId: host.id,
      isForAgents,
      loginDigest: host.loginDigest,
      addressHash: await addressHash(host),
      username,
      ...typed,
    },
  })
  untried.set(host.id, login)
}

/** Forgets what was typed for a host, also as something that this window would store once it has worked. */
export function forgetTyped(hostId: string, identityId: string) {
  untried.delete(hostId)
  return callCommand('vm_forget_login', { hostId, identityId })
}

/**
 * Stores a login that is to be kept. Called only once it has worked: what is stored is never replaced by a guess. Of
 * several tabs that have signed in with it, the first one stores it.
 */
export function saveLogin(login: Login) {
  const { host, isForAgents, identityId, username, password, key, keep, storedIn } = login
  if (untried.get(host.id) !== login) return
  untried.delete(host.id)
  if (!keep) return
  const remember = async () => rememberLogin(host, identityId ?? (await storeTyped(login)))
  const save = async () => {
    // What was typed for one server must not go to another.
    if (useHosts.getState().hosts.get(host.id)?.loginDigest !== host.loginDigest)
      throw new Error(`The address or login of "${host.name}" was changed meanwhile. Try again.`)
    if (!storedIn) return remember()
    const row = await (storedIn === 'host'
      ? find(hostTable, host.id)
      : find('cache_encrypted_identity', storedIn.entryId))
    // The host or identity was moved into a team meanwhile, where everybody would read the password.
    if (row.teamId) return remember()
    if (!identityId && storedIn !== 'host') return updateEntry(storedIn, { username, password })
    if (await rememberedLogin(host)) return remember()
    const chosenId = identityId ?? (key && (await storeTyped(login)))
    const signIn = chosenId
      ? { authType: 'identity' as const, identityId: chosenId, password: null }
      : { authType: 'password' as const, username, password }
    return updateHost(host.id, signIn, host)
  }
  // Nothing can move between the look at the row and the change of it.
  withRecords(async () => {
    await save()
    await callCommand('vm_note_stored_login', { hostId: host.id, isForAgents })
  }).catch(reportFailure('Could not save the sign-in'))
}

/** Makes an identity of what was typed. The host has just taken it, so nobody is asked whether it may have it. */
async function storeTyped({ host, username, password, key }: Login): Promise<string> {
  const { entryId } = await createEntry(
    'identity',
    {
      label: `${username}@${host.name}`,
      username,
      password,
      madeFor: await addressHash(host),
      ...(key && { sshKeyId: key.entryId }),
    },
    { teamId: null },
  )
  await approveLogins([loginOf(host, host.id, entryId)])
  return entryId
}

useAccount.subscribe((now, before) => {
  if (now.account?.userId !== before.account?.userId) untried.clear()
})
