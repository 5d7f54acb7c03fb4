import { create } from 'zustand'

import { callCommand, errorText } from '@/bridge'

import {
  batch,
  eachOf,
  envelope,
  find,
  inserting,
  inTurn,
  list,
  pickSealed,
  removing,
  resealing,
  sameAccount,
  seal,
  updating,
  type SealedRow,
  type Sealed,
} from '../records/records'
import type { Folder, Host, PortForward, SignIn, Unreadable } from './types'

/** What a host's record holds; the rest of a host is its place in the list. */
export interface HostPayload {
  name: string
  host: string
  port: number
  username: string
  authType: SignIn
  password?: string | null
  sshKeyId?: string | null
  identityId?: string | null
  tags?: string[] | null
  notes?: string | null
  jumpHostIds?: string[] | null
  portForwards?: PortForward[] | null
}

interface Hosts {
  status: 'loading' | 'ready' | 'failed'
  error: string
  hosts: ReadonlyMap<string, Host>
  folders: ReadonlyMap<string, Folder>
  unreadable: readonly (Unreadable & { table: 'host' | 'folder' })[]
}

const nothing: Hosts = { status: 'loading', error: '', hosts: new Map(), folders: new Map(), unreadable: [] }

export const useHosts = create<Hosts>(() => nothing)

const set = useHosts.setState
const hostTable = 'cache_encrypted_host'
const folderTable = 'cache_encrypted_folder'

/** The wraps of the records' own keys: a changed record keeps its key. */
const wraps = new Map<string, Pick<Sealed, 'encryptedCek' | 'cekNonce'>>()

async function openHost(row: SealedRow): Promise<Host> {
  const { encryptedCek, cekNonce } = row
  wraps.set(row.id, { encryptedCek, cekNonce })
  const metadata = await callCommand('host_load', { encryptedHost: envelope(row) })
  return {
    ...(metadata as Omit<Host, 'folderId' | 'favorite' | 'sortOrder' | 'lastUsedAt'>),
    folderId: row.folderId ?? null,
    favorite: row.favorite === 1,
    sortOrder: row.sortOrder ?? 0,
    lastUsedAt: row.lastUsedAt ?? null,
  }
}

async function openFolder(row: SealedRow): Promise<Folder> {
  const { id, name } = await callCommand('folder_decrypt', { encryptedEntry: envelope(row) })
  return {
    id,
    name,
    parentId: row.parentId ?? null,
    favorite: row.favorite === 1,
    sortOrder: row.sortOrder ?? 0,
  }
}

export async function loadHosts(): Promise<void> {
  set({ ...nothing })
  try {
    const loaded = await sameAccount('loading the hosts', async () => {
      const unreadable: Hosts['unreadable'][number][] = []
      const open = <T>(table: 'host' | 'folder', work: (row: SealedRow) => Promise<T>) => {
        return async (row: SealedRow) => {
          try {
            return [row.id, await work(row)] as const
          } catch (failure) {
            unreadable.push({ id: row.id, reason: errorText(failure), table })
            return undefined
          }
        }
      }
      const [hostRows, folderRows] = await Promise.all([list(hostTable), list(folderTable)])
      const folders = await eachOf(folderRows, 8, open('folder', openFolder))
      const hosts = await eachOf(hostRows, 8, open('host', openHost))
      return {
        hosts: new Map(hosts.filter(entry => entry !== undefined)),
        folders: new Map(folders.filter(entry => entry !== undefined)),
        unreadable,
      }
    })
    set({ status: 'ready', ...loaded })
  } catch (failure) {
    set({ status: 'failed', error: errorText(failure) })
  }
}

export const forgetHosts = () => set({ ...nothing })

const put = (host: Host) => set(({ hosts }) => ({ hosts: new Map(hosts).set(host.id, host) }))
const putFolder = (folder: Folder) =>
  set(({ folders }) => ({ folders: new Map(folders).set(folder.id, folder) }))

export function knownHost(id: string): Host {
  const host = useHosts.getState().hosts.get(id)
  if (!host) throw new Error('This host is no longer there')
  return host
}

export async function createHost(payload: HostPayload, folderId: string | null): Promise<Host> {
  const id = crypto.randomUUID()
  return sameAccount('adding a host', async userId => {
    const sealed = await seal(id, { ...withoutEmpty(payload), createdAt: Date.now(), schemaVersion: 1 })
    await batch([inserting(hostTable, id, sealed, { folderId })])
    const row = { id, ...pickSealed(sealed), userId, teamId: null, personalWorkspaceId: userId }
    const host = await openHost({ ...row, favorite: 0, createdAt: 0, updatedAt: 0, folderId })
    put(host)
    return host
  })
}

const withoutEmpty = (payload: object) =>
  Object.fromEntries(
    Object.entries(payload).filter(([, value]) => value !== null && value !== undefined && value !== ''),
  )

/** Only the members that are given change. */
export const updateHost = (id: string, changes: Partial<HostPayload> & { os?: unknown }): Promise<Host> =>
  inTurn(id, () =>
    sameAccount('changing a host', async userId => {
      const sealed = await callCommand('host_update_and_encrypt', {
        hostId: id,
        updatesJson: JSON.stringify(changes),
        teamId: null,
        personalWorkspaceId: userId,
        keepWrap: wraps.get(id) ?? null,
      })
      try {
        await batch([resealing(hostTable, id, sealed)])
      } catch (failure) {
        // The back end holds the edit by now and would store it with the next one.
        await reloadHost(id).catch(() => {})
        throw failure
      }
      const { metadata } = await callCommand('host_get_data', { hostId: id, includePassword: false })
      const host = { ...knownHost(id), ...emptied, ...metadata } as Host
      put(host)
      return host
    }),
  )

/** Members that a summary leaves out when they are empty. */
const emptied: Partial<Record<keyof Host, undefined>> = {
  sshKeyId: undefined,
  identityId: undefined,
  tags: undefined,
  jumpHostIds: undefined,
  portForwards: undefined,
  os: undefined,
  passwordLength: undefined,
}

async function reloadHost(id: string) {
  const row = await find(hostTable, id)
  if (row) put(await openHost(row))
}

export async function duplicateHost(id: string): Promise<Host> {
  const host = knownHost(id)
  const { password, notes } = await callCommand('host_get_data', { hostId: id, includePassword: true })
  const { name, port, username, authType, sshKeyId, identityId, tags, jumpHostIds, portForwards } = host
  return createHost(
    {
      name: `${name} copy`,
      host: host.host,
      port,
      username,
      authType,
      ...withoutEmpty({ password, notes, sshKeyId, identityId, tags, jumpHostIds, portForwards }),
    },
    host.folderId,
  )
}

type Place = Partial<Pick<Host, 'folderId' | 'favorite' | 'sortOrder' | 'lastUsedAt'>>

/** What isn't sealed: where a host stands and when it was used. */
export async function placeHosts(ids: readonly string[], place: Place): Promise<void> {
  const columns = { ...place, ...(place.favorite === undefined ? {} : { favorite: place.favorite ? 1 : 0 }) }
  await batch(ids.map(id => updating(hostTable, id, columns as Record<string, string | number | null>)))
  for (const id of ids) put({ ...knownHost(id), ...place })
}

export async function removeHosts(ids: readonly string[]): Promise<void> {
  await batch(
    ids.flatMap(id => {
      const row = removing(hostTable, id)
      return [
        row,
        {
          ...row,
          sql: `DELETE FROM cache_user_host_auth_overrides WHERE "cacheOwnerUserId" = ?1 AND "hostId" = ?2 AND "source" = 'device'`,
        },
      ]
    }),
  )
  set(({ hosts, unreadable }) => ({
    hosts: new Map([...hosts].filter(([id]) => !ids.includes(id))),
    unreadable: unreadable.filter(({ id }) => !ids.includes(id)),
  }))
  for (const id of ids) {
    wraps.delete(id)
    await callCommand('host_unload', { hostId: id })
  }
}

/** The hosts that reach their own through one of these. */
export const hostsThrough = (ids: readonly string[]): Host[] =>
  [...useHosts.getState().hosts.values()].filter(
    host => !ids.includes(host.id) && host.jumpHostIds?.some(jump => ids.includes(jump)),
  )

export async function createFolder(name: string, parentId: string | null): Promise<Folder> {
  const id = crypto.randomUUID()
  return sameAccount('adding a folder', async () => {
    const sealed = await seal(id, { name, createdAt: Date.now(), schemaVersion: 1 })
    await batch([inserting(folderTable, id, sealed, { parentId })])
    const folder: Folder = { id, name, parentId, favorite: false, sortOrder: 0 }
    putFolder(folder)
    return folder
  })
}

export const renameFolder = (folder: Folder, name: string): Promise<void> =>
  inTurn(folder.id, () =>
    sameAccount('renaming a folder', async () => {
      const sealed = await seal(folder.id, { name, createdAt: Date.now(), schemaVersion: 1 })
      await batch([resealing(folderTable, folder.id, sealed)])
      putFolder({ ...folder, name })
    }),
  )

export async function moveFolder(folder: Folder, parentId: string | null): Promise<void> {
  await batch([updating(folderTable, folder.id, { parentId })])
  putFolder({ ...folder, parentId })
}

/** What lies in it moves one level up. */
export async function removeFolder(folder: Folder): Promise<void> {
  const { hosts, folders } = useHosts.getState()
  const inside = [...hosts.values()].filter(host => host.folderId === folder.id)
  const below = [...folders.values()].filter(({ parentId }) => parentId === folder.id)
  await batch([
    ...inside.map(({ id }) => updating(hostTable, id, { folderId: folder.parentId })),
    ...below.map(({ id }) => updating(folderTable, id, { parentId: folder.parentId })),
    removing(folderTable, folder.id),
  ])
  const folderId = folder.parentId
  const next = new Map(folders)
  next.delete(folder.id)
  for (const child of below) next.set(child.id, { ...child, parentId: folder.parentId })
  set({
    folders: next,
    hosts: new Map(
      [...hosts].map(([id, host]) => [id, inside.includes(host) ? { ...host, folderId } : host]),
    ),
  })
}

/** True for the folder itself and everything in it: a folder can't move there. */
export function liesIn(folders: ReadonlyMap<string, Folder>, id: string | null, folder: string): boolean {
  const seen = new Set<string>()
  for (let at = id; at && !seen.has(at); at = folders.get(at)?.parentId ?? null) {
    if (at === folder) return true
    seen.add(at)
  }
  return false
}
