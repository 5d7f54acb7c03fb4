import { create } from 'zustand'

import { callCommand, errorText } from '@/bridge'

import { byName } from '../hosts/search'
import {
  batch,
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
  password?: string | undefined
  sshKeyId?: string | undefined
  notes?: string | undefined
  tags?: string[] | undefined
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

interface Loaded {
  entryId: string
  success: boolean
  metadata?: unknown
  error?: string | null
}

async function load(entryType: EntryType, rows: SealedRow[]): Promise<Loaded[]> {
  const encryptedEntries = rows.map(envelope)
  if (encryptedEntries.length === 0) return []
  return entryType === 'ssh-key'
    ? callCommand('vm_load_key_entries', { encryptedEntries })
    : callCommand('vm_load_identity_entries', { encryptedEntries })
}

export async function loadVault(): Promise<void> {
  set({ ...nothing })
  try {
    const loaded = await sameAccount('loading the vault', async () => {
      const entries = new Map<string, Entry>()
      const unreadable: Vault['unreadable'][number][] = []
      for (const entryType of ['ssh-key', 'identity'] as const)
        for (const { entryId, success, metadata, error } of await load(
          entryType,
          await list(tables[entryType]),
        ))
          if (success && metadata) entries.set(entryId, metadata as Entry)
          else unreadable.push({ id: entryId, reason: error ?? 'Unknown reason', entryType })
      return { entries, unreadable }
    })
    set({ status: 'ready', ...loaded })
  } catch (failure) {
    set({ status: 'failed', error: errorText(failure) })
  }
}

export const forgetVault = () => set({ ...nothing })

async function open(entryType: EntryType, row: SealedRow): Promise<Entry> {
  // Loading leaves an entry that is known alone, also when it has changed.
  await callCommand('vm_unload_entry', { entryId: row.id }).catch(() => {})
  const [loaded] = await load(entryType, [row])
  if (!loaded?.success) throw new Error(loaded?.error ?? 'The entry could not be opened')
  const entry = loaded.metadata as Entry
  set(({ entries }) => ({ entries: new Map(entries).set(entry.entryId, entry) }))
  return entry
}

export function createEntry(
  entryType: EntryType,
  payload: KeyPayload | IdentityPayload,
  id: string = crypto.randomUUID(),
): Promise<Entry> {
  return sameAccount('adding an entry', async userId => {
    const sealed = await seal(id, { type: entryType, ...payload, createdAt: Date.now(), schemaVersion: 1 })
    await batch([inserting(tables[entryType], id, sealed)])
    const row = { id, ...pickSealed(sealed), userId, teamId: null, personalWorkspaceId: userId }
    return open(entryType, { ...row, favorite: 0, createdAt: 0, updatedAt: 0 })
  })
}

/** Only the members that are given change; null removes one. */
export const updateEntry = (entry: Entry, changes: object): Promise<Entry> =>
  inTurn(entry.entryId, () =>
    sameAccount('changing an entry', async userId => {
      const table = tables[entry.entryType]
      const row = await find(table, entry.entryId)
      if (!row) throw new Error('This entry is no longer there')
      try {
        const sealed = await callCommand('vm_update_entry', {
          input: { ...changeOf(entry, changes), ...envelope(row), expectedUserId: userId },
        })
        await batch([resealing(table, entry.entryId, sealed)])
        return await open(entry.entryType, { ...row, ...pickSealed(sealed) })
      } catch (failure) {
        // The back end has let go of the entry before it looked at the change.
        await open(entry.entryType, row).catch(() => {})
        throw failure
      }
    }),
  )

const changeOf = ({ entryId, entryType }: Entry, changes: object) => ({
  entryId,
  entryType,
  updatesJson: JSON.stringify(changes),
})

export async function removeEntries(entries: readonly Pick<Entry, 'entryId' | 'entryType'>[]): Promise<void> {
  await batch(entries.map(({ entryId, entryType }) => removing(tables[entryType], entryId)))
  const gone = new Set(entries.map(({ entryId }) => entryId))
  set(state => ({
    entries: new Map([...state.entries].filter(([id]) => !gone.has(id))),
    unreadable: state.unreadable.filter(({ id }) => !gone.has(id)),
  }))
  for (const entryId of gone) await callCommand('vm_unload_entry', { entryId }).catch(() => {})
}
