import { create } from 'zustand'

import { callCommand, errorText } from '@/bridge'
import type { GeneratedFido2Key } from '@/bridge/commands.gen'
import { meansNotLoaded } from '@/bridge/failure-texts'

import { inNameOrder } from '@/ui/name-order'
import { announceRecords, without } from './changes'
import { withRecords } from './lock'
import { replaced } from './named-records'
import { fillStore, merged, openEach, openRows, type Unopened } from './opening'
import { ownEdit } from './own-edit'
import {
  add,
  amend,
  batch,
  eachOf,
  envelope,
  find,
  findAll,
  inTurn,
  removing,
  removingOverrides,
  requireSameVaults,
  sameAccount,
  updating,
  type RecordTable,
  type SealedRow,
} from './records'
import { isSharedRow, loadShared, originOf, withShared, type Origin } from './shared'
import { tagsIn } from './tags'
import { liesInVault, mayUse } from '../account/team-store'

export type EntryType = 'ssh-key' | 'identity'

export interface Entry extends Origin {
  entryId: string
  entryType: EntryType
  label: string
  fingerprint?: string
  keyType?: string
  username?: string
  createdAt: number
  hasCertificate?: boolean
  certValidBefore?: number
  /** A hash of the address for which an identity was remembered. */
  madeFor?: string
  /** The key of an identity. */
  sshKeyId?: string
  tags?: string[]
  otherTags?: string[]
}

export interface KeyPayload {
  label: string
  keyType: string
  privateKey: string
  publicKey: string
  fingerprint: string
  passphrase?: string | undefined
  comment?: string | undefined
  certificate?: string | undefined
  originalPrivateKey?: string | undefined
  originalFormat?: string | undefined
}

/** The private key never leaves the security key, which finds or derives it by the key handle. */
export interface SecurityKeyPayload extends Omit<GeneratedFido2Key, 'applicationId' | 'isResident'> {
  label: string
  comment?: string | undefined
}

export interface IdentityPayload {
  label: string
  username: string
  password?: string | null
  sshKeyId?: string | null
  notes?: string | null
  tags?: string[] | null
  madeFor?: string
}

interface Vault {
  status: 'loading' | 'ready' | 'failed'
  error: string
  entries: ReadonlyMap<string, Entry>
  unreadable: readonly (Unopened & { entryType: EntryType })[]
}

const nothing: Vault = { status: 'loading', error: '', entries: new Map(), unreadable: [] }

export const useVault = create<Vault>(() => nothing)

const set = useVault.setState

/** The key or identity whose id a record names, if the record may use it. */
export function usableEntry(record: Pick<Origin, 'teamId'>, id: string | undefined): Entry | undefined {
  const entry = useVault.getState().entries.get(id ?? '')
  return entry && mayUse(record, entry) ? entry : undefined
}

const tables: Record<EntryType, RecordTable> = {
  'ssh-key': 'cache_encrypted_keys',
  identity: 'cache_encrypted_identity',
}

/** What a host can sign in with. A security key is stored as an SSH key, but can't stand in for one. */
export type EntryKind = EntryType | 'security-key'

export const kindOf = ({ entryType, keyType }: Entry): EntryKind =>
  keyType?.startsWith('sk-') ? 'security-key' : entryType

/** The vault's entries of this kind to choose from, by name. */
export function useEntryOptions(kind: EntryKind, vault: string | null) {
  const entries = useVault(state => state.entries)
  const options = [...entries.values()].filter(
    entry => kindOf(entry) === kind && liesInVault(entry.teamId, vault),
  )
  return inNameOrder(options, nameOf).map(({ entryId, label }) => ({ value: entryId, label }))
}

async function load(entryType: EntryType, rows: SealedRow[]) {
  const command = entryType === 'ssh-key' ? 'vm_load_key_entries' : 'vm_load_identity_entries'
  const own = rows.filter(row => !isSharedRow(row))
  const results = own.length > 0 ? await callCommand(command, { encryptedEntries: own.map(envelope) }) : []
  const byId = new Map(results.map(result => [result.entryId, result]))
  return openEach({ entryType }, rows, async row => {
    const { metadata, error } = isSharedRow(row)
      ? { metadata: await loadShared(row) }
      : (byId.get(row.id) ?? {})
    if (!metadata) throw error ?? 'Unknown reason'
    return { ...(await completed(metadata as Entry)), ...originOf(row) }
  })
}

/** The summary of an identity says nothing of its key and tags. */
async function completed(entry: Entry): Promise<Entry> {
  if (entry.entryType !== 'identity') return entry
  const { sshKeyId, tags } = await callCommand('vm_get_entry_data', {
    entryId: entry.entryId,
    includeSensitive: false,
  })
  return { ...entry, sshKeyId, ...tagsIn(tags) }
}

export const forgetVault = () => set(nothing)

export function loadVault(): Promise<void> {
  forgetVault()
  return withRecords(loadBothKinds)
}

const loadBothKinds = () =>
  fillStore(set, nothing, 'loading the vault', async () => {
    const [keys, identities] = await Promise.all([openEntries('ssh-key'), openEntries('identity')])
    return {
      entries: replaced(keys.opened, [], identities.opened, nameOf),
      unreadable: [...keys.unreadable, ...identities.unreadable],
    }
  })

const nameOf = ({ label }: Entry) => label

/** Opens the entries with these ids, or all of the type. */
const openEntries = (entryType: EntryType, ids?: readonly string[]) =>
  openRows<Entry, { entryType: EntryType }>(
    {
      table: tables[entryType],
      kind: { entryType },
      nameOf,
      open: async entryIds => load(entryType, await findAll(tables[entryType], entryIds)),
      openShared: rows => load(entryType, rows),
    },
    ids,
  )

async function open(entryType: EntryType, row: SealedRow): Promise<Entry> {
  // The back end doesn't load an entry again that it has open, even if it has changed.
  await callCommand('vm_unload_entry', { entryId: row.id }).catch(() => {})
  const { opened, unreadable } = await sameAccount('opening an entry', () => load(entryType, [row]))
  const entry = opened[0]?.[1]
  if (!entry) throw new Error(unreadable[0]?.reason)
  set(({ entries }) => ({ entries: replaced(entries, [], [[entry.entryId, entry]], nameOf) }))
  announceRecords(entryType, [row.id])
  return entry
}

/**
 * What an entry holds. A sync round that changes an entry closes it for a moment. If that is why it can't be read, it
 * is opened again.
 */
export async function readEntry(entryId: string, includeSensitive: boolean) {
  const read = () => callCommand('vm_get_entry_data', { entryId, includeSensitive })
  return read().catch(async failure => {
    const entryType = useVault.getState().entries.get(entryId)?.entryType
    if (!entryType || !meansNotLoaded(errorText(failure))) throw failure
    const table = tables[entryType]
    for (const row of await withShared(table, findAll(table, [entryId]), [entryId]))
      await open(entryType, row)
    return read()
  })
}

/**
 * Reads the entries with these ids, or all, as the back end holds them by now. It doesn't load their rows into the back
 * end: the window that changed them does that.
 */
export async function readEntriesAnew(entryType: EntryType, ids?: readonly string[]): Promise<void> {
  const table = tables[entryType]
  const read = (rows: Pick<SealedRow, 'id' | 'teamId'>[]) =>
    openEach({}, rows, async (row): Promise<Entry> => {
      const data = await callCommand('vm_get_entry_data', { entryId: row.id, includeSensitive: false })
      const entry = { ...(data.metadata as Entry), ...originOf(row) }
      return entryType === 'identity' ? { ...entry, sshKeyId: data.sshKeyId, ...tagsIn(data.tags) } : entry
    })
  // What can't be read is left out: it may just be changing again.
  const { opened } = await sameAccount('reading entries', () =>
    openRows<Entry, object>(
      {
        table,
        kind: {},
        nameOf,
        open: async entryIds => read(await findAll(table, entryIds, '"id", "teamId"')),
        openShared: read,
      },
      ids,
    ),
  )
  set(({ entries, unreadable }) => ({
    entries: replaced(entries, ids ?? [], opened, nameOf),
    unreadable: without(unreadable, ids ?? []),
  }))
}

/** Opens what came from a server, and drops the entries that went. */
export async function reopenEntries(
  entryType: EntryType,
  changed: readonly string[],
  gone: readonly string[],
): Promise<void> {
  const ids = [...gone, ...changed]
  const found = await sameAccount('opening entries', async () => {
    const known = ids.filter(id => useVault.getState().entries.has(id))
    await eachOf(known, 8, entryId => callCommand('vm_unload_entry', { entryId }).catch(() => {}))
    return openEntries(entryType, changed)
  })
  set(state => {
    const [entries, unreadable] = merged(state.entries, state.unreadable, ids, found, nameOf)
    return { entries, unreadable }
  })
}

export async function createEntry(
  entryType: EntryType,
  payload: KeyPayload | SecurityKeyPayload | IdentityPayload,
  vault?: { teamId: string | null },
): Promise<Entry> {
  return open(
    entryType,
    await add(tables[entryType], crypto.randomUUID(), { type: entryType, ...payload }, vault),
  )
}

/** Only the members that are given change; null removes one. */
export const updateEntry = (
  { entryId, entryType }: Pick<Entry, 'entryId' | 'entryType'>,
  changes: Partial<KeyPayload | IdentityPayload>,
  rotateCek = false,
): Promise<Entry> =>
  inTurn(entryId, async () => {
    const row = await find(tables[entryType], entryId)
    const store = async () => {
      const changed = await amend(tables[entryType], row, changes, rotateCek).catch(async failure => {
        // The back end unloads the entry before it looks at the change, so a refused one has to be opened again.
        await open(entryType, row).catch(() => {})
        throw failure
      })
      return open(entryType, changed)
    }
    return 'username' in changes ? ownEdit(entryId, store) : store()
  })

export const renewEntryKey = (entryType: EntryType, entryId: string) =>
  updateEntry({ entryId, entryType }, {}, true)

/** Notes when a key or identity signed in last. Using an identity uses its key, too. */
export async function recordEntryUse(id: string | undefined, lastUsedAt: number) {
  const { entries } = useVault.getState()
  const used = entries.get(id ?? '')
  const all = [used, entries.get(used?.sshKeyId ?? '')].flatMap(entry => entry ?? [])
  await batch(all.map(({ entryId, entryType }) => updating(tables[entryType], entryId, { lastUsedAt })))
}

/** `seen` are the entries as they were when the person was asked. */
export async function removeEntries(
  entryType: EntryType,
  ids: readonly string[],
  seen = useVault.getState().entries,
): Promise<void> {
  requireSameVaults(ids, seen, useVault.getState().entries)
  // A host for which one of these identities was remembered asks for a login again.
  await batch(ids.flatMap(id => [removing(tables[entryType], id), removingOverrides('identityId', id)]))
  set(({ entries, unreadable }) => ({
    entries: replaced(entries, ids, [], nameOf),
    unreadable: without(unreadable, ids),
  }))
  announceRecords(entryType, ids)
  for (const entryId of new Set(ids)) await callCommand('vm_unload_entry', { entryId }).catch(() => {})
}
