import { create } from 'zustand'

import { callCommand } from '@/bridge'
import { reportFailure } from '@/ui/notices'

import { currentUserId, useAccount } from '../account/store'
import { routeOf } from '../hosts/route'
import { updateHost, useHosts } from '../hosts/store'
import type { Host } from '../hosts/types'
import { batch, pickSealed, query, seal } from '../records/records'
import { useSessionStore } from '../session/store'
import type { SessionState } from '../session/types'
import { createEntry, updateEntry, useVault, type Entry } from '../records/vault-store'
import { canWrite } from '../account/team-store'

export interface Asked {
  username: string
  /** The host has refused what was tried. */
  wasRefused: boolean
  /** Where the host's sign-in is stored; nowhere for a host that asks each time. */
  storedIn: Entry | 'host' | undefined
}

export interface Login {
  identityId?: string
  username: string
  password: string
  /** It is to serve the next time too: in place of what is stored, where something is. */
  keep: boolean
  storedIn: Asked['storedIn']
}

/** What waits for somebody to say with what to sign in, by the id of its tab. */
export const useLogins = create<{ asked: Readonly<Record<string, Asked>> }>(() => ({ asked: {} }))

export async function questionFor(host: Host, refusal?: { tried: Login | undefined }): Promise<Asked> {
  if (refusal) await forgetForNow(host.id)
  const identityId = needsLogin(host) ? await rememberedIdentity(host) : ownIdentity(host)
  const identity = identityId ? useVault.getState().entries.get(identityId) : undefined
  const storedIn = identity ?? (needsLogin(host) ? undefined : 'host')
  return {
    username: refusal?.tried?.username || identity?.username || host.username,
    wasRefused: refusal !== undefined,
    storedIn: canWrite((identity ?? host).teamId) ? storedIn : undefined,
  }
}

export async function askForLogin(tabId: string, ...about: Parameters<typeof questionFor>) {
  const question = await questionFor(...about)
  useLogins.setState(({ asked }) => ({ asked: { ...asked, [tabId]: question } }))
}

export const forgetLogin = (tabId: string) =>
  useLogins.setState(({ asked: { [tabId]: _, ...asked } }) => ({ asked }))

export const needsLogin = ({ authType, passwordLength }: Host) =>
  authType === 'none' || (authType === 'password' && !passwordLength)

const ownIdentity = ({ authType, identityId }: Host) => (authType === 'identity' ? identityId : undefined)

/** The identity with which the host signs in, in place of what its record says. */
export async function chosenIdentity(host: Host): Promise<string | undefined> {
  return forNow.get(host.id) ?? (needsLogin(host) ? rememberedIdentity(host) : undefined)
}

/** The same for the jump hosts on the way to it, by their ids. */
export async function chosenForJumpHosts(host: Host): Promise<Record<string, string>> {
  const { hosts } = useHosts.getState()
  const chosen: Record<string, string> = {}
  for (const id of routeOf(host, hosts).slice(0, -1)) {
    const jumpHost = hosts.get(id)
    const identityId = jumpHost && (await chosenIdentity(jumpHost))
    if (identityId) chosen[id] = identityId
  }
  return chosen
}

/** Gives the identity that signs in. What isn't to be remembered lives in the back end alone. */
export async function identityFor(host: Host, login: Login): Promise<string> {
  const { username, password, keep, storedIn } = login
  const payload = { label: `${username}@${host.name}`, username, password }
  await forgetForNow(host.id)
  if (keep && !storedIn) {
    const identityId = login.identityId ?? (await createEntry('identity', payload, { teamId: null })).entryId
    await rememberIdentity(host, identityId)
    return identityId
  }
  const id = login.identityId ?? onceId(host.id)
  if (!login.identityId) {
    const sealed = await seal(id, { type: 'identity', ...payload, createdAt: Date.now(), schemaVersion: 1 })
    await callCommand('vm_load_identity_entry', {
      encryptedEntry: { id, ...pickSealed(sealed), teamId: null, personalWorkspaceId: currentUserId() },
    })
  }
  forNow.set(host.id, id)
  return id
}

/** Only once it has worked: what is stored is never replaced by a guess. */
export function saveLogin(host: Host, { identityId, username, password, keep, storedIn }: Login) {
  if (!keep || !storedIn) return
  const save = () => {
    if (identityId && needsLogin(host)) return rememberIdentity(host, identityId)
    // A team's host names nothing of one member's own.
    if (identityId && host.teamId) return Promise.resolve()
    if (identityId) return updateHost(host.id, { authType: 'identity', identityId, password: null })
    if (storedIn === 'host') return updateHost(host.id, { authType: 'password', username, password })
    return updateEntry(storedIn, { username, password })
  }
  save().catch(reportFailure('Could not save the sign-in'))
}

const table = 'cache_user_host_auth_overrides'

/** An identity that was deleted since counts as none. */
async function rememberedIdentity(host: Host): Promise<string | undefined> {
  const [row] = await query<{ identityId: string }>(
    `SELECT "identityId" FROM ${table} WHERE "cacheOwnerUserId" = ?1 AND "hostId" = ?2`,
    [currentUserId(), host.id],
  )
  return row && useVault.getState().entries.get(row.identityId)?.entryId
}

const rememberIdentity = (host: Host, identityId: string) =>
  batch([
    {
      sql: `INSERT INTO ${table} ("cacheOwnerUserId", "hostId", "source", "identityId", "updatedAt") VALUES (?1, ?2, 'device', ?3, ?4) ON CONFLICT("cacheOwnerUserId", "hostId", "source") DO UPDATE SET "identityId" = excluded."identityId", "updatedAt" = excluded."updatedAt"`,
      params: [currentUserId(), host.id, identityId, Date.now()],
      method: 'run',
    },
  ])

/** The identities that were not to be remembered, by their hosts: they hold as long as those have a tab. */
const forNow = new Map<string, string>()

/** Always the same, so that what was said about the host's key for it holds the next time. */
const onceId = (hostId: string) => `once-${hostId}`

async function forgetForNow(hostId: string) {
  const entryId = forNow.get(hostId)
  forNow.delete(hostId)
  if (entryId === onceId(hostId)) await callCommand('vm_unload_entry', { entryId }).catch(() => {})
}

const hasTab = ({ tabs }: SessionState, hostId: string) =>
  Object.values(tabs).some(tab => tab.hostId === hostId && tab.type !== 'welcome')

/** For forwards that end: they may have been all that used it. */
export function forgetUnusedLogin(hostId: string) {
  if (!hasTab(useSessionStore.getState().state, hostId)) void forgetForNow(hostId)
}

useSessionStore.subscribe((_, before) => {
  for (const hostId of forNow.keys()) if (hasTab(before.state, hostId)) forgetUnusedLogin(hostId)
})

// The back end has dropped them with the account.
useAccount.subscribe((now, before) => {
  if (now.account?.userId !== before.account?.userId) forNow.clear()
})
