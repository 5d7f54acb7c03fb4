// Reads records from the server and sends them there, in the form that docs/server-protocol.md describes.
import { callCommand, type Commands } from '@/bridge'
import { exact, flag, record, text } from '@/bridge/readers'

import { kinds, recordTables, type RecordTable } from '../records/kinds'
import { pickSealed } from '../records/records'
import { request, ServerError, type Answer, type RequestOptions } from '../server/request'
import { getSession } from '../server/session'
import { reportSessionEnded, watchAccount } from '../server/store'

export type ServerRecord = Commands['cache_apply_full_sync_snapshot']['args']['snapshot']['hosts'][number]

export type Snapshot = Record<(typeof kinds)[RecordTable]['list'], ServerRecord[]> & {
  cursor: number
  deletedIds: string[]
  /** Null when the server has none, and undefined when its record can't be read. */
  settings: ServerRecord | null | undefined
  teamsStamp?: number
  /** The ids of the entries that can't be read. An entry without an id is in it as an empty text. */
  unreadable: string[]
}

/** Checks the types of a record's members: for a single wrong one the back end would refuse the whole snapshot. */
const readRecord = record<ServerRecord>(
  {
    id: text,
    encryptedCek: text,
    cekNonce: text,
    encryptedPayload: text,
    payloadNonce: text,
    payloadAad: text,
    cekVersion: exact,
    dekVersion: exact,
    schemaVersion: exact,
    createdAt: exact,
    updatedAt: exact,
  },
  {
    userId: text,
    teamId: text,
    personalWorkspaceId: text,
    folder: text,
    folderId: text,
    parentId: text,
    favorite: flag,
    sortOrder: exact,
    hostnameHash: text,
    syncedAt: exact,
    lastUsedAt: exact,
  },
)

/** The values that no two rows of the cache may share: the id, and for a host key its vault and server. */
const placesOf = ({ id, userId, teamId, hostnameHash }: ServerRecord) => [
  id,
  ...[userId, teamId].flatMap(vault => (vault && hostnameHash ? `${vault} ${hostnameHash}` : [])),
]

/**
 * A list that is missing is a failure: taken for an empty one, it would delete all such records from the cache. A
 * single record that can't be read is left out.
 */
export function readSnapshot(body: unknown): Snapshot {
  const snapshot = body as Snapshot | undefined
  const isWhole =
    Number.isSafeInteger(snapshot?.cursor) &&
    Array.isArray(snapshot?.deletedIds) &&
    recordTables.every(table => Array.isArray(snapshot[kinds[table].list]))
  if (!isWhole) throw new Error("The server's answer could not be read.")
  const unreadable: string[] = []
  const taken = new Set<string>() // for all lists: the queue and the kept copies know an entry by its id alone
  const readAll = (records: unknown[]) =>
    records.flatMap(value => {
      const found = readRecord(value)
      const places = found ? placesOf(found) : []
      if (!found || places.some(place => taken.has(place))) {
        unreadable.push(text((value as ServerRecord | null)?.id) ?? '')
        return []
      }
      for (const place of places) taken.add(place)
      return found
    })
  const lists = recordTables.map(table => [kinds[table].list, readAll(snapshot[kinds[table].list])])
  const [settings] = snapshot.settings ? readAll([snapshot.settings]) : [null]
  return { ...snapshot, ...Object.fromEntries(lists), settings, unreadable }
}

/** Ends the session only if the server itself says that there is none: a 401 may come from anything on the way. */
export async function checkSession(userId: string) {
  const check = watchAccount('checking the session')
  if (
    (await getSession(userId)
      .finally(check)
      .catch(() => {})) === null
  )
    reportSessionEnded()
}

export async function ask(userId: string, path: string, options?: RequestOptions): Promise<Answer> {
  const answer = await request(path, { userId, ...options })
  if (answer.status === 401) await checkSession(userId)
  return answer
}

const pathOf = (route: string, { id }: ServerRecord) => `/api/${route}/${encodeURIComponent(id)}`

export async function putRecord(
  userId: string,
  route: string,
  record: ServerRecord & { tekVersion?: number },
): Promise<Answer> {
  const signature = await callCommand('km_sign_entry', {
    entryId: record.id,
    userId,
    cekVersion: String(record.cekVersion),
    ...pickSealed(record),
  })
  return ask(userId, pathOf(route, record), { method: 'PUT', body: { ...record, signature } })
}

export const deleteRecord = (userId: string, route: string, record: ServerRecord) =>
  ask(userId, `${pathOf(route, record)}?syncedAt=${record.syncedAt ?? 0}`, { method: 'DELETE' })

/** The stamp that the server gave a write. Undefined when it didn't accept the write. */
export const stampOf = ({ ok, body }: Answer): number | undefined =>
  ok && Number.isSafeInteger(body?.syncedAt) && body.syncedAt > 0 ? body.syncedAt : undefined

export const isConflict = ({ status, body }: Answer) => status === 409 && body?.code === 'CONFLICT'

export const failureOf = (answer: Answer) => new ServerError('a sync request', answer).message
