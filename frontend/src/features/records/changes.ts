// Every window holds the records in stores of its own, so each tells the others what it has written.
import { emitEvent, listenEvent, nextTurn, shell, type RecordType } from '@/bridge'

import { useAccount } from '../account/store'

/** How many ids are told at once. The window would stand still while 100,000 leave or arrive in one message. */
const mostTold = 5000

/** Tells the other windows which records to read anew. The rows must be written by then, and opened in the back end. */
export function announceRecords(type: RecordType, ids: readonly string[], isFromElsewhere = false) {
  const tell = async () => {
    for (let from = 0; from < ids.length; from += mostTold) {
      // What the person does here is told at once, since the event "hosts-placed" has to come after it.
      if (from > 0 && isFromElsewhere) await nextTurn()
      const some = ids.slice(from, from + mostTold)
      const { label } = shell()
      emitEvent('records-changed', { type, ids: some, label }).catch(failure =>
        console.error('[Records] Could not tell the other windows:', failure),
      )
    }
  }
  void tell()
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

export function without<T extends { id: string }>(records: readonly T[], ids: readonly string[]): T[] {
  if (records.length === 0) return []
  const gone = new Set(ids)
  return records.filter(({ id }) => !gone.has(id))
}
