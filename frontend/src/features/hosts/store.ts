import { create } from 'zustand'

import { callCommand } from '@/bridge'
import type { HostRow, SshHostMetadata } from '@/bridge/commands.gen'

import { changedMembers } from '../records/changed-members'
import { announceRecords, without } from '../records/changes'
import { withRecords } from '../records/lock'
import { changed, replaced } from '../records/named-records'
import { fillStore, merged, openEach, openRows, type Opened, type Unopened } from '../records/opening'
import { ownEdit } from '../records/own-edit'
import {
  add,
  batch,
  eachOf,
  envelope,
  find,
  findAll,
  inTurn,
  removingOverrides,
  resealing,
  sameAccount,
  updating,
  type SealedRow,
} from '../records/records'
import { copyChoices } from './host-choices'
import { changesLogin } from './host-draft'
import { longestRoute } from './machine'
import { tellOwnChange } from './own-changes'
import { textsOf } from './search'
import { forwardsIn } from './stored-forwards'
import type { Folder, Host, HostPayload, Place, Unreadable } from './types'
import { loadShared, originOf, type SharedRow } from '../records/shared'
import { tagsIn } from '../records/tags'
import { canWrite, sharedBy, useTeamStore } from '../account/team-store'

interface Hosts {
  status: 'loading' | 'ready' | 'failed'
  error: string
  hosts: ReadonlyMap<string, Host>
  folders: ReadonlyMap<string, Folder>
  unreadable: readonly Unreadable[]
  /** The folder that the hosts page shows. */
  openFolderId: string | null
}

const nothing: Hosts = {
  status: 'loading',
  error: '',
  hosts: new Map(),
  folders: new Map(),
  unreadable: [],
  openFolderId: null,
}

export const useHosts = create<Hosts>(() => nothing)

const set = useHosts.setState

export const hostTable = 'cache_encrypted_host'
export const folderTable = 'cache_encrypted_folder'

export const openFolder = (openFolderId: string | null) => set({ openFolderId })

// The open folder belongs to the vault that was shown before, so it closes when another vault is chosen.
useTeamStore.subscribe((now, before) => now.currentTeamId !== before.currentTeamId && openFolder(null))

export const forgetHosts = () => set(nothing)

export function loadHosts(): Promise<void> {
  forgetHosts()
  return withRecords(loadAll)
}

const loadAll = () =>
  fillStore(set, nothing, 'loading the hosts', async () => {
    const hosts = await openHosts()
    const folders = await openFolders()
    return {
      hosts: hosts.opened,
      folders: folders.opened,
      unreadable: [...folders.unreadable, ...hosts.unreadable],
    }
  })

export const nameOf = ({ name }: { name: string }) => name

/** Opens the hosts with these ids, or all. */
const openHosts = (ids?: readonly string[]) =>
  openRows<Host, { kind: 'host' }>(
    {
      table: hostTable,
      kind: { kind: 'host' },
      nameOf,
      open: hostIds => readHosts(hostIds, true),
      openShared: rows =>
        openEach({ kind: 'host' as const }, rows, async row => sharedHostOf(row, await loadShared(row))),
    },
    ids,
  )

/** Opens the folders with these ids, or all. */
const openFolders = (ids?: readonly string[]) =>
  openRows<Folder, { kind: 'folder' }>(
    {
      table: folderTable,
      kind: { kind: 'folder' },
      nameOf,
      open: async folderIds => decryptFolders(await findAll(folderTable, folderIds)),
    },
    ids,
  )

/** Opens a few folders at once. If that fails, since one of them can't be read, each is opened by itself. */
async function decryptFolders(rows: SealedRow[]) {
  const opened = await callCommand('folder_decrypt_batch', { encryptedEntries: rows.map(envelope) }).catch(
    () => [],
  )
  const known = new Map(opened.map(folder => [folder.id, folder]))
  return openEach({ kind: 'folder' as const }, rows, async row => {
    const { name } =
      known.get(row.id) ?? (await callCommand('folder_decrypt', { encryptedEntry: envelope(row) }))
    return folderOf(row, name)
  })
}

export const folderOf = (row: SealedRow, name: string): Folder => ({
  id: row.id,
  name,
  teamId: row.teamId,
  parentId: row.parentId ?? null,
  favorite: row.favorite === 1,
  sortOrder: row.sortOrder ?? 0,
})

/** The folder with the hosts that others share with the account. It has no row in the cache. */
export const sharedFolder: Folder = {
  id: 'shared',
  name: 'Shared with you',
  teamId: sharedBy(''),
  parentId: null,
  favorite: false,
  sortOrder: Number.MAX_SAFE_INTEGER,
}

type Summary = Omit<Host, keyof Place>

/**
 * A teammate can write thousands of jump hosts into a host. One more than a route can have is kept, so that connecting
 * is refused all the same.
 */
const mostJumps = longestRoute + 1

const summaryOf = ({ portForwards, tags, ...summary }: SshHostMetadata): Summary => ({
  ...summary,
  ...tagsIn(tags),
  ...(summary.jumpHostIds && { jumpHostIds: summary.jumpHostIds.slice(0, mostJumps) }),
  ...forwardsIn(portForwards),
})

const hostOf = (
  { teamId, folderId = null, favorite, sortOrder = 0, lastUsedAt = null }: Omit<HostRow, 'id'> | SealedRow,
  metadata: SshHostMetadata,
): Host => ({
  ...summaryOf(metadata),
  ...{ teamId, folderId, favorite: Boolean(favorite), sortOrder, lastUsedAt },
})

const sharedHostOf = (row: SharedRow, metadata: unknown): Host => ({
  ...summaryOf(metadata as SshHostMetadata),
  ...originOf(row),
  ...{ folderId: sharedFolder.id, favorite: false, sortOrder: 0, lastUsedAt: null },
})

const openHost = async (row: SealedRow) =>
  hostOf(row, await callCommand('host_load', { encryptedHost: envelope(row) }))

/** Reads a few of the account's own hosts. With `opens` the back end opens their rows anew. */
async function readHosts(
  hostIds: string[],
  opens: boolean,
): Promise<Opened<Host, Unopened & { kind: 'host' }>> {
  const rows = await callCommand('host_read_rows', { hostIds, opens })
  const hosts = rows.flatMap(row => (row.metadata ? hostOf(row, row.metadata) : []))
  hosts.forEach(textsOf)
  return {
    opened: hosts.map(host => [host.id, host]),
    unreadable: rows.flatMap(({ id, teamId, error }) =>
      error === undefined ? [] : { kind: 'host', id, teamId, reason: error },
    ),
  }
}

/**
 * Reads the hosts with these ids, or all, as the back end holds them by now. It doesn't load their rows into the back
 * end: the window that changed them does that, and an old row could undo an edit that is under way.
 */
export async function readHostsAnew(ids?: readonly string[]): Promise<void> {
  const readShared = async (row: SharedRow) => {
    const { metadata } = await callCommand('host_get_data', { hostId: row.id, includePassword: false })
    return sharedHostOf(row, metadata)
  }
  const { opened } = await sameAccount('reading hosts', () =>
    openRows<Host, object>(
      {
        table: hostTable,
        kind: {},
        nameOf,
        open: hostIds => readHosts(hostIds, false),
        openShared: rows => openEach({}, rows, readShared),
      },
      ids,
    ),
  )
  set(({ hosts, unreadable }) => ({
    hosts: replaced(hosts, ids ?? [], opened, nameOf),
    unreadable: without(unreadable, ids ?? []),
  }))
}

export async function readFoldersAnew(ids?: readonly string[]): Promise<void> {
  const found = await sameAccount('reading folders', () => openFolders(ids))
  set(state => {
    const [folders, unreadable] = merged(state.folders, state.unreadable, ids ?? [], found, nameOf)
    return {
      folders,
      unreadable,
      openFolderId:
        ids?.includes(state.openFolderId ?? '') && !folders.has(state.openFolderId!)
          ? null
          : state.openFolderId,
    }
  })
}

/** Opens what came from a server, and drops the hosts that went. What else the page shows stays as it is. */
export async function reopenHosts(changed: readonly string[], gone: readonly string[]): Promise<void> {
  const found = await sameAccount('opening hosts', () => openHosts(changed))
  const dropped = [...gone, ...found.unreadable.map(({ id }) => id)]
  set(state => {
    const [hosts, unreadable] = merged(state.hosts, state.unreadable, [...gone, ...changed], found, nameOf)
    return { hosts, unreadable }
  })
  await eachOf(dropped, 8, hostId => callCommand('host_unload', { hostId }))
}

function put(host: Host): Host {
  set(({ hosts }) => ({ hosts: replaced(hosts, [], [[host.id, host]], nameOf) }))
  announceRecords('host', [host.id])
  return host
}

export function knownHost(id: string): Host {
  const host = useHosts.getState().hosts.get(id)
  if (!host) throw new Error('This host is no longer there')
  return host
}

export async function createHost(
  payload: HostPayload,
  folderId: string | null,
  vault?: { teamId: string | null },
): Promise<Host> {
  const store = async () =>
    openHost(await add(hostTable, crypto.randomUUID(), payload, { folderId, ...vault }))
  const host = put(await sameAccount('adding a host', store))
  tellOwnChange('placed', [host.id])
  return host
}

/** A host as somebody edits it. Its notes are read separately. */
export type SeenHost = Host & { notes?: string | undefined }

/** Only the members that are given change. With `seen` it fails if others have changed the same ones since then. */
export const updateHost = (id: string, changes: Partial<HostPayload>, seen?: SeenHost): Promise<Host> =>
  inTurn(id, async () => {
    if (seen) await requireUnedited(seen, changes)
    const store = () => sameAccount('changing a host', () => storeChanges(id, changes))
    const summary = await (leading.some(member => member in changes) ? ownEdit(id, store) : store())
    const { teamId, folderId, favorite, sortOrder, lastUsedAt } = knownHost(id)
    return put({ ...summary, teamId, folderId, favorite, sortOrder, lastUsedAt })
  })

/** The members that say where a host leads, and as whom. */
const leading = ['host', 'port', 'username', 'authType', 'identityId', 'jumpHostIds']

async function requireUnedited(seen: SeenHost, changes: Partial<HostPayload>) {
  // The back end knows of changes that this window hasn't heard of yet.
  const { metadata, notes } = await callCommand('host_get_data', { hostId: seen.id, includePassword: false })
  // What somebody has typed for one server must not go to another.
  const isOtherLogin = changesLogin(changes) && metadata.loginDigest !== seen.loginDigest
  const elsewhere = changedMembers(storedWhole(seen), storedWhole({ ...summaryOf(metadata), notes }))
  if (!isOtherLogin && !Object.keys(elsewhere).some(name => name in changes)) return
  const what = `${isOtherLogin ? 'The address or login of ' : ''}"${seen.name}"`
  throw new Error(`${what} was changed meanwhile, so nothing was saved. Look at it again.`)
}

/** The members that a dialog stores whole, although it may have changed a part of them. */
const storedWhole = ({
  name,
  tags,
  otherTags,
  jumpHostIds,
  portForwards,
  otherForwards,
  notes,
}: Partial<SeenHost>) => ({
  name,
  tags: [tags ?? [], otherTags ?? []],
  jumpHostIds: jumpHostIds ?? [],
  portForwards: [portForwards, otherForwards],
  notes: notes ?? '',
})

async function storeChanges(hostId: string, changes: Partial<HostPayload>): Promise<Summary> {
  const row = await find(hostTable, hostId)
  try {
    const sealed = await callCommand('host_update_and_encrypt', {
      hostId,
      updatesJson: JSON.stringify(changes),
      teamId: row.teamId,
      personalWorkspaceId: row.personalWorkspaceId,
      keepWrap: { encryptedCek: row.encryptedCek, cekNonce: row.cekNonce },
    })
    const { metadata } = await callCommand('host_get_data', { hostId, includePassword: false })
    // This device may remember a login for the host. It was meant for the old address and user, so it is forgotten when
    // these or the sign-in change.
    const isOtherLogin = metadata.loginDigest !== knownHost(hostId).loginDigest
    await batch([
      resealing(hostTable, hostId, sealed),
      ...(isOtherLogin ? [removingOverrides('hostId', hostId)] : []),
    ])
    return summaryOf(metadata)
  } catch (failure) {
    // The back end already holds the edit and would store it with the next one, so it loads the old row again.
    await openHost(row).catch(() => {})
    throw failure
  }
}

export const renewHostKey = (hostId: string) =>
  inTurn(hostId, async () => {
    const { personalWorkspaceId, cekVersion } = await find(hostTable, hostId)
    const sealed = await callCommand('host_get_encrypted', { hostId, personalWorkspaceId })
    await batch([resealing(hostTable, hostId, sealed, { cekVersion: cekVersion + 1 })])
  })

export async function duplicateHost(id: string): Promise<Host> {
  const { metadata, password, notes } = await callCommand('host_get_data', {
    hostId: id,
    includePassword: true,
  })
  const { id: _id, passwordLength: _length, loginDigest: _digest, name, ...members } = metadata
  const { teamId = null, folderId } = knownHost(id)
  const copy = await createHost({ ...members, name: `${name} copy`, password, notes }, folderId, { teamId })
  await copyChoices(id, copy.id)
  return copy
}

export async function placeHosts(ids: readonly string[], place: Partial<Place>): Promise<void> {
  const { favorite, ...others } = place
  const columns = favorite === undefined ? others : { ...others, favorite: Number(favorite) }
  await batch(ids.map(id => updating(hostTable, id, columns)))
  set(({ hosts }) => ({ hosts: changed(hosts, ids, () => place) }))
  announceRecords('host', ids)
  if (place.folderId) tellOwnChange('placed', ids)
}

/**
 * Forgets a host's key: the next connection asks about the key as if the server were new. By then it may run another
 * system, so that is forgotten too. Without a host's id, the keys of all servers with that address are forgotten.
 */
export async function forgetHostKey(
  { host: hostname, port, teamId }: Pick<Host, 'host' | 'port' | 'teamId'>,
  hostId?: string,
): Promise<void> {
  for (const id of await callCommand('host_forget_host_key', { hostname, port, teamId, hostId }))
    if (canWrite(useHosts.getState().hosts.get(id)?.teamId)) await updateHost(id, { os: null })
}
