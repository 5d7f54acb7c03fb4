// Every window holds the records in stores of its own, so each tells the others what it has written.
import { emitEvent, listenEvent, shell, type RecordType } from '@/bridge'
import { inNameOrder, joinedByName } from '@/ui/name-order'

import { useAccount } from '../account/store'

/** How many ids are told at once. The window would stand still while 100,000 leave or arrive in one message. */
const mostTold = 5000

/** Tells the other windows which records to read anew. The rows must be written by then, and opened in the back end. */
export function announceRecords(type: RecordType, ids: readonly string[], isFromElsewhere = false) {
  for (let from = 0; from < ids.length; from += mostTold) {
    const some = ids.slice(from, from + mostTold)
    emitEvent('records-changed', { type, ids: some, label: shell().label, isFromElsewhere }).catch(failure =>
      console.error('[Records] Could not tell the other windows:', failure),
    )
  }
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

/**
 * The records without those of these ids, and with the ones that were found in their place. They stay in the order of
 * their names.
 */
export function replaced<T>(
  records: ReadonlyMap<string, T>,
  ids: readonly string[],
  found: readonly [string, T][],
  nameOf: (record: NoInfer<T>) => string,
): Map<string, T> {
  const gone = new Set(ids.filter(id => records.has(id)))
  for (const [id] of found) if (records.has(id)) gone.add(id)
  const staying = [...records].filter(([id]) => !gone.has(id))
  const nameOfPair = ([, record]: [string, T]) => nameOf(record)
  return new Map(joinedByName(staying, inNameOrder(found, nameOfPair), nameOfPair))
}

export function without<T extends { id: string }>(records: readonly T[], ids: readonly string[]): T[] {
  if (records.length === 0) return []
  const gone = new Set(ids)
  return records.filter(({ id }) => !gone.has(id))
}
