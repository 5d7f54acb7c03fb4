// Every window holds the records in stores of its own, so each tells the others what it has written.
import { emitEvent, listenEvent, shell, type RecordType } from '@/bridge'

import { useAccount } from '../account/store'

/** Tells the other windows which records to read anew. The rows must be written by then, and opened in the back end. */
export function announceRecords(type: RecordType, ids: readonly string[], isFromElsewhere = false) {
  if (ids.length === 0) return
  emitEvent('records-changed', { type, ids, label: shell().label, isFromElsewhere }).catch(failure =>
    console.error('[Records] Could not tell the other windows:', failure),
  )
}

type Readers = Partial<Record<RecordType, (ids: readonly string[]) => Promise<void>>>

let reading: Promise<unknown> = Promise.resolve()

/** Readings wait for each other: an older one that ended last would bring back what was before. */
export function readInOrder<T>(read: () => Promise<T>): Promise<T> {
  const answer = reading.then(read)
  reading = answer.catch(() => {})
  return answer
}

/** Reads anew what other windows have added, changed or removed. */
export const followRecords = (readers: Readers) =>
  listenEvent('records-changed', ({ payload: { type, ids, label } }) => {
    if (label === shell().label) return
    readInOrder(async () => useAccount.getState().account && readers[type]?.(ids)).catch(failure =>
      console.error('[Records] Could not read what another window has changed:', failure),
    )
  })

/** The records without those of these ids, and with the ones that were found in their place. */
export const replaced = <T>(
  records: ReadonlyMap<string, T>,
  ids: readonly string[],
  found: Iterable<[string, T]>,
): Map<string, T> => {
  const next = new Map(records)
  for (const id of ids) next.delete(id)
  for (const [id, record] of found) next.set(id, record)
  return next
}

export function without<T extends { id: string }>(records: readonly T[], ids: readonly string[]): T[] {
  const gone = new Set(ids)
  return records.filter(({ id }) => !gone.has(id))
}
