// The host keys that the account has trusted, as records of its vault. Connections go by the back end's own list
// of known hosts; these are what other devices and backups get.
import { create } from 'zustand'

import { callCommand } from '@/bridge'
import type { FingerprintEncryptInput, FingerprintInfo, HostKeyTrusted } from '@/bridge/commands.gen'
import { exact, time } from '@/bridge/readers'

import { currentUserId } from '../account/store'
import { canWrite, liesInVault } from '../account/team-store'
import { useHosts } from '../hosts/store'
import { announceRecords } from '../records/changes'
import { withRecords } from '../records/lock'
import { replaced } from '../records/named-records'
import { fillStore, merged, openEach, openRows, type Unopened } from '../records/opening'
import {
  batch,
  eachOf,
  findAll,
  inserting,
  inTurn,
  query,
  removing,
  requireAccount,
  resealing,
  sameAccount,
  sourceOf,
  type Sealed,
  type Statement,
  type SyncMode,
} from '../records/records'

export interface FingerprintRow extends Sealed {
  id: string
  userId: string | null
  teamId: string | null
  /** A hash of address and port under the vault's key. A vault has one row for each. */
  hostnameHash: string
  cekVersion: number
  dekVersion: number
  schemaVersion: number
}

interface Fingerprints {
  status: 'loading' | 'ready' | 'failed'
  error: string
  fingerprints: ReadonlyMap<string, FingerprintInfo>
  unreadable: readonly Unopened[]
}

const nothing: Fingerprints = { status: 'loading', error: '', fingerprints: new Map(), unreadable: [] }

export const useFingerprints = create<Fingerprints>(() => nothing)

const set = useFingerprints.setState

export const forgetFingerprints = () => set(nothing)

export const fingerprintTable = 'cache_encrypted_fingerprint'
const owned = `SELECT * FROM ${fingerprintTable} WHERE "cacheOwnerUserId" = ?1`

const open = (record: FingerprintRow) => callCommand('fingerprint_load', { record })

/** A time is 0 where nobody noted one. */
const shownOf = (info: FingerprintInfo): FingerprintInfo => ({
  ...info,
  firstSeen: time(info.firstSeen) ?? 0,
  lastSeen: time(info.lastSeen) ?? 0,
})

/** By address, and then by port. */
export const nameOf = ({ hostname, port }: Pick<FingerprintInfo, 'hostname' | 'port'>) =>
  `${hostname} ${port}`

/** Opens the records with these ids, or all. */
const openRecords = (ids?: readonly string[]) =>
  openRows<FingerprintInfo, object>(
    {
      table: fingerprintTable,
      kind: {},
      nameOf,
      open: async recordIds =>
        openEach({}, await findAll<FingerprintRow>(fingerprintTable, recordIds), async row =>
          shownOf(await open(row)),
        ),
    },
    ids,
  )

export const loadFingerprints = (): Promise<void> =>
  withRecords(() =>
    fillStore(set, nothing, 'loading the fingerprints', async () => {
      const { opened, unreadable } = await openRecords()
      return { fingerprints: opened, unreadable }
    }),
  )

/** Opens what came from a server, and drops the records that went. */
export async function reopenFingerprints(changed: readonly string[], gone: readonly string[]): Promise<void> {
  const found = await sameAccount('opening fingerprints', async () => {
    await eachOf(gone, 8, id => callCommand('fingerprint_remove', { id }))
    return openRecords(changed)
  })
  set(state => {
    const ids = [...gone, ...changed]
    const [fingerprints, unreadable] = merged(state.fingerprints, state.unreadable, ids, found, nameOf)
    return { fingerprints, unreadable }
  })
}

export const removeFingerprints = (ids: readonly string[]) =>
  withRecords(async () => {
    await batch(ids.map(id => removing(fingerprintTable, id)))
    await reopenFingerprints([], ids)
    announceRecords('fingerprint', ids)
  })

const hashOf = (expectedUserId: string, hostname: string, port: number, teamId?: string | null) =>
  callCommand('fingerprint_hostname_hash', { hostname, port, teamId, expectedUserId })

async function rowOf(
  userId: string,
  hash: string,
  teamId: string | null = null,
): Promise<FingerprintRow | undefined> {
  const [row] = await query<FingerprintRow>(`${owned} AND "hostnameHash" = ?2 AND "teamId" IS ?3`, [
    userId,
    hash,
    teamId,
  ])
  return row
}

export async function getFingerprintByHostname(userId: string, hostname: string, port: number) {
  const row = await rowOf(userId, await hashOf(userId, hostname, port))
  return row && open(row)
}

/** Without a `syncMode`, a new record gets the one that the account's new entries have. */
export type SeenKey = Omit<FingerprintEncryptInput, 'expectedUserId' | 'id'> & {
  userId: string
  syncMode?: SyncMode
}

/** Stores the key that a server has now. Another one that it had before goes into the record's history. */
export async function upsertFingerprint({ userId, syncMode, ...key }: SeenKey): Promise<void> {
  await inTurn(`${key.hostname} ${key.port}`, async () => {
    const row = await rowOf(userId, await hashOf(userId, key.hostname, key.port, key.teamId), key.teamId)
    // A record that can't be read is replaced: it would make every backup fail.
    const known = row && (await open(row).catch(() => undefined))
    const record = await callCommand('fingerprint_encrypt', {
      input: { expectedUserId: userId, id: row?.id, ...key, ...(known && carriedOver(known, key)) },
    })
    requireAccount(userId, 'storing a fingerprint')
    await batch([row ? resealing(fingerprintTable, row.id, record) : adding(record, syncMode)])
    const info = await sameAccount('storing a fingerprint', () => open(record))
    set(({ fingerprints, unreadable }) => ({
      fingerprints: replaced(fingerprints, [], [[info.id, shownOf(info)]], nameOf),
      unreadable: unreadable.filter(({ id }) => id !== info.id),
    }))
    announceRecords('fingerprint', [info.id])
  })
}

const day = 24 * 60 * 60 * 1000

/** The server may have been seen again since the noted time, as that is noted once a day at most. */
export const wasSeenLately = ({ lastSeen }: Pick<FingerprintInfo, 'lastSeen'>) =>
  Math.abs(Date.now() - lastSeen) < day

const beingNoted = new Set<string>()

/**
 * Notes that a server has shown a key that was trusted before. Each note is a change that goes to the other devices, so
 * there is one a day at most. Only the host's own vault gets it: a teammate could make a record of any server, and would
 * learn when others connect to it.
 */
export async function noteSeenKey({ hostId, hostname, port, fingerprint }: HostKeyTrusted): Promise<void> {
  const userId = currentUserId()
  const host = useHosts.getState().hosts.get(hostId)
  const isDue = (known: FingerprintInfo) =>
    known.hostname === hostname &&
    known.port === port &&
    known.fingerprint === fingerprint &&
    liesInVault(host?.teamId, known.teamId ?? null) &&
    canWrite(known.teamId) &&
    !beingNoted.has(known.id) &&
    Math.abs(Date.now() - known.lastSeen) > day // a time in the future comes from a wrong clock
  for (const known of [...useFingerprints.getState().fingerprints.values()].filter(isDue)) {
    const { id, lastSeen: _lastSeen, ...key } = known
    beingNoted.add(id)
    await upsertFingerprint({ userId, ...key }).finally(() => beingNoted.delete(id))
  }
}

function carriedOver(known: FingerprintInfo, now: { fingerprint: string }) {
  const { fingerprint, algorithm, hostKeyType, firstSeen, lastSeen, seenCount, history } = known
  if (fingerprint === now.fingerprint)
    return { firstSeen: exact(firstSeen), seenCount: exact(seenCount + 1), history }
  const former = { fingerprint, algorithm, hostKeyType, firstSeen, lastSeen, replacedAt: Date.now() }
  return { history: [...history, former] }
}

const adding = (record: FingerprintRow, syncMode?: SyncMode) =>
  inserting(fingerprintTable, record.id, record, {
    ...(syncMode && { source: sourceOf(syncMode) }),
    teamId: record.teamId ?? null,
    hostnameHash: record.hostnameHash,
  })

type NewKey = Omit<FingerprintEncryptInput, 'expectedUserId' | 'id'>

/**
 * The statements that store keys in their vaults, for servers of which the vault has no key yet. Of two keys for one
 * server the first counts.
 */
export async function addingNew(keys: readonly NewKey[], syncMode?: SyncMode): Promise<Statement[]> {
  const userId = currentUserId()
  const records = await eachOf(keys, 8, key => {
    requireAccount(userId, 'sealing fingerprints')
    return callCommand('fingerprint_encrypt', { input: { expectedUserId: userId, ...key } })
  })
  // Each vault hashes addresses with a key of its own, so the hashes of all vaults can lie in one set.
  const stored = await query<FingerprintRow>(owned.replace('*', '"hostnameHash"'), [userId])
  const taken = new Set(stored.map(({ hostnameHash }) => hostnameHash))
  requireAccount(userId, 'sealing fingerprints')
  return records.flatMap(record => {
    if (taken.has(record.hostnameHash)) return []
    taken.add(record.hostnameHash)
    return adding(record, syncMode)
  })
}

/** The statements that give a vault records of its own for keys that another vault has. */
export const addingTo = (teamId: string | null, keys: readonly FingerprintInfo[]) =>
  addingNew(
    keys.map(({ id: _id, ...key }) => ({
      ...key,
      teamId,
      firstSeen: exact(key.firstSeen),
      lastSeen: exact(key.lastSeen),
      seenCount: exact(key.seenCount),
    })),
  )
