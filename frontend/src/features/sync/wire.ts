// Records as docs/server-protocol.md has them.
import { callCommand, type Commands } from '@/bridge'

import { kinds, recordTables, type RecordTable } from '../records/kinds'
import { pickSealed } from '../records/records'
import { request, ServerError, type Answer, type RequestOptions } from '../server/request'
import { getSession } from '../server/session'
import { reportSessionEnded, watchAccount } from '../server/store'

export type ServerRecord = Commands['cache_apply_full_sync_snapshot']['args']['snapshot']['hosts'][number]

export type Snapshot = Record<(typeof kinds)[RecordTable]['list'], ServerRecord[]> & {
  cursor: number
  deletedIds: string[]
  settings?: ServerRecord | null
  teamsStamp?: number
}

/** A list that is missing is a failure: taken for an empty one, it would delete the lot. */
export function readSnapshot(body: unknown): Snapshot {
  const snapshot = body as Snapshot | undefined
  const isWhole =
    Number.isInteger(snapshot?.cursor) &&
    Array.isArray(snapshot?.deletedIds) &&
    recordTables.every(table => Array.isArray(snapshot[kinds[table].list]))
  if (!isWhole) throw new Error("The server's answer could not be read.")
  return snapshot
}

/** Only the server's word that there is no session ends one: a 401 may come from anything on the way. */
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

/** The stamp of a write that was accepted. */
export const stampOf = ({ ok, body }: Answer): number | undefined =>
  ok && Number.isSafeInteger(body?.syncedAt) && body.syncedAt > 0 ? body.syncedAt : undefined

export const isConflict = ({ status, body }: Answer) => status === 409 && body?.code === 'CONFLICT'

export const failureOf = (answer: Answer) => new ServerError('a sync request', answer).message
