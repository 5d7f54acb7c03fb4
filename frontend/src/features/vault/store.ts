import { create } from 'zustand'

import { callCommand, errorText } from '@/bridge'

import { byName } from '../hosts/search'
import {
  add,
  amend,
  batch,
  eachOf,
  envelope,
  find,
  inTurn,
  list,
  removing,
  removingOverrides,
  sameAccount,
  type RecordTable,
  type SealedRow,
} from '../records/records'

export type EntryType = 'ssh-key' | 'identity'

export interface Entry {
  entryId: string
  entryType: EntryType
  label: string
  fingerprint?: string
  keyType?: string
  username?: string
  createdAt: number
  hasCertificate?: boolean
  certValidBefore?: number
  /** Of an identity. */
  sshKeyId?: string
  tags?: string[]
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

export interface IdentityPayload {
  label: string
  username: string
  password?: string | null
  sshKeyId?: string | null
  notes?: string | null
  tags?: string[] | null
}

interface Vault {
  status: 'loading' | 'ready' | 'failed'
  error: string
  entries: ReadonlyMap<string, Entry>
  unreadable: readonly { id: string; reason: string; entryType: EntryType }[]
}

const nothing: Vault = { status: 'loading', error: '', entries: new Map(), unreadable: [] }

export const useVault = create<Vault>(() => nothing)

const set = useVault.setState

const tables: Record<EntryType, RecordTable> = {
  'ssh-key': 'cache_encrypted_keys',
  identity: 'cache_encrypted_identity',
}

/** To choose from, by name. */
export function useEntryOptions(entryType: EntryType) {
  const entries = useVault(state => state.entries)
  return [...entries.values()]
    .filter(entry => entry.entryType === entryType)
    .toSorted((a, b) => byName(a.label, b.label))
    .map(({ entryId, label }) => ({ value: entryId, label }))
}

async function load(entryType: EntryType, rows: SealedRow[]) {
  const opened: Entry[] = []
  const unreadable: Vault['unreadable'][number][] = []
  if (rows.length === 0) return { opened, unreadable }
  const command = entryType === 'ssh-key' ? 'vm_load_key_entries' : 'vm_load_identity_entries'
  const results = await callCommand(command, { encryptedEntries: rows.map(envelope) })
  await eachOf(results, 8, async ({ entryId, success, metadata, error }) => {
    if (success && metadata) opened.push(await completed(metadata as Entry))
    else unreadable.push({ id: entryId, reason: error ?? 'Unknown reason', entryType })
  })
  return { opened, unreadable }
}

/** The summary of an identity says nothing of its key and tags. */
async function completed(entry: Entry): Promise<Entry> {
  if (entry.entryType !== 'identity') return entry
  const { sshKeyId, tags } = await callCommand('vm_get_entry_data', {
    entryId: entry.entryId,
    includeSensitive: false,
  })
  return { ...entry, sshKeyId, tags }
}

export const forgetVault = () => set(nothing)

export async function loadVault(): Promise<void> {
  forgetVault()
  try {
    const loadAll = async (entryType: EntryType) => load(entryType, await list(tables[entryType]))
    const kinds = await sameAccount('loading the vault', () =>
      Promise.all([loadAll('ssh-key'), loadAll('identity')]),
    )
    set({
      status: 'ready',
      entries: new Map(kinds.flatMap(({ opened }) => opened).map(entry => [entry.entryId, entry])),
      unreadable: kinds.flatMap(({ unreadable }) => unreadable),
    })
  } catch (failure) {
    set({ status: 'failed', error: errorText(failure) })
  }
}

async function open(entryType: EntryType, row: SealedRow): Promise<Entry> {
  // Loading leaves an entry that is known alone, also when it has changed.
  await callCommand('vm_unload_entry', { entryId: row.id }).catch(() => {})
  const { opened, unreadable } = await sameAccount('opening an entry', () => load(entryType, [row]))
  const [entry] = opened
  if (!entry) throw new Error(unreadable[0]?.reason)
  set(({ entries }) => ({ entries: new Map(entries).set(entry.entryId, entry) }))
  return entry
}

export async function createEntry(
  entryType: EntryType,
  payload: KeyPayload | IdentityPayload,
): Promise<Entry> {
  return open(entryType, await add(tables[entryType], crypto.randomUUID(), { type: entryType, ...payload }))
}

/** Only the members that are given change; null removes one. */
export const updateEntry = (
  { entryId, entryType }: Entry,
  changes: Partial<KeyPayload | IdentityPayload>,
): Promise<Entry> =>
  inTurn(entryId, async () => {
    const row = await find(tables[entryType], entryId)
    const changed = await amend(tables[entryType], row, changes).catch(async failure => {
      // The back end has let go of the entry before it looked at the change.
      await open(entryType, row).catch(() => {})
      throw failure
    })
    return open(entryType, changed)
  })

export async function removeEntries(entryType: EntryType, ids: readonly string[]): Promise<void> {
  // A host that remembered one of them asks again.
  await batch(ids.flatMap(id => [removing(tables[entryType], id), removingOverrides('identityId', id)]))
  const gone = new Set(ids)
  set(state => ({
    entries: new Map([...state.entries].filter(([id]) => !gone.has(id))),
    unreadable: state.unreadable.filter(({ id }) => !gone.has(id)),
  }))
  for (const entryId of gone) await callCommand('vm_unload_entry', { entryId }).catch(() => {})
}
