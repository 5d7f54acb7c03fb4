// Sends records to the server, in the form that docs/server-protocol.md describes.
import { callCommand, type Commands } from '@/bridge'

import { pickSealed } from '../records/records'
import { request, ServerError, type Answer, type RequestOptions } from '../server/request'
import { getSession } from '../server/session'
import { reportSessionEnded, watchAccount } from '../server/store'

export type ServerRecord = Commands['cache_apply_full_sync_snapshot']['args']['snapshot']['hosts'][number]

/** Ends the session only if the server itself says that there is none: a 401 may come from anything on the way. */
export async function checkSession(userId: string) {
  const check = watchAccount('checking the session')
  const session = await getSession(userId)
    .finally(check)
    .catch(() => {})
  if (typeof session === 'string') reportSessionEnded(session)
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
