import { create } from 'zustand'

import { callCommand } from '@/bridge'

import type { Host } from '../hosts/types'
import { batch, pickSealed, query, seal } from '../records/records'
import { currentUserId } from '../account/store'
import { createEntry } from '../vault/store'

interface Asked {
  username: string
  /** The host has refused what was tried. */
  wasRefused: boolean
}

/** The tabs that wait for somebody to say with what to sign in. */
export const useLogins = create<{ asked: Readonly<Record<string, Asked>> }>(() => ({ asked: {} }))

export const askForLogin = (tabId: string, username: string, wasRefused: boolean) =>
  useLogins.setState(({ asked }) => ({ asked: { ...asked, [tabId]: { username, wasRefused } } }))

export const forgetLogin = (tabId: string) =>
  useLogins.setState(({ asked: { [tabId]: _, ...asked } }) => ({ asked }))

const table = 'cache_user_host_auth_overrides'

/** The hosts whose login was typed in and not to be remembered: it holds as long as they have a tab. */
const once = new Set<string>()
const onceId = (hostId: string) => `once-${hostId}`

/** The identity that was chosen for a host that has none of its own. */
export async function chosenIdentity({ id }: Host): Promise<string | undefined> {
  if (once.has(id)) return onceId(id)
  const [row] = await query<{ identityId: string }>(
    `SELECT "identityId" FROM ${table} WHERE "cacheOwnerUserId" = ?1 AND "hostId" = ?2`,
    [currentUserId(), id],
  )
  return row?.identityId
}

export const needsLogin = ({ authType, passwordLength }: Host) =>
  authType === 'none' || (authType === 'password' && !passwordLength)

const rememberIdentity = (host: Host, identityId: string) =>
  batch([
    {
      sql: `INSERT INTO ${table} ("cacheOwnerUserId", "hostId", "source", "identityId", "updatedAt") VALUES (?1, ?2, 'device', ?3, ?4) ON CONFLICT("cacheOwnerUserId", "hostId", "source") DO UPDATE SET "identityId" = excluded."identityId", "updatedAt" = excluded."updatedAt"`,
      params: [currentUserId(), host.id, identityId, Date.now()],
      method: 'run',
    },
  ])

export interface Login {
  identityId?: string
  username: string
  password: string
  remember: boolean
}

/** Gives the identity that signs in. What isn't to be remembered lives in the back end alone. */
export async function identityFor(host: Host, login: Login): Promise<string> {
  const { identityId, username, password, remember } = login
  if (identityId) {
    if (remember) await rememberIdentity(host, identityId)
    return identityId
  }
  const payload = { label: `${username} on ${host.name}`, username, password }
  if (remember) {
    const { entryId } = await createEntry('identity', payload)
    await rememberIdentity(host, entryId)
    return entryId
  }
  // Always the same, so that what was said about the host's key for it holds the next time.
  const id = onceId(host.id)
  const sealed = await seal(id, { type: 'identity', ...payload, createdAt: Date.now(), schemaVersion: 1 })
  await forgetOnce(host.id)
  await callCommand('vm_load_identity_entry', {
    encryptedEntry: { id, ...pickSealed(sealed), teamId: null, personalWorkspaceId: currentUserId() },
  })
  once.add(host.id)
  return id
}

export async function forgetOnce(hostId: string) {
  if (once.delete(hostId))
    await callCommand('vm_unload_entry', { entryId: onceId(hostId) }).catch(() => false)
}
