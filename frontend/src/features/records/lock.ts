// One lock over all records, in all windows. Without it a snapshot could wipe an edit made a moment before, or an edit
// of the old version could be stored as one of the new, and silently undo another device's change.
const name = 'records'

interface Hold {
  granted: Promise<void>
  release: () => void
  users: number
}

let hold: Hold | undefined

function takeShared(): Hold {
  const granted = Promise.withResolvers<void>()
  const released = Promise.withResolvers<void>()
  navigator.locks
    .request(name, { mode: 'shared' }, () => {
      granted.resolve()
      return released.promise
    })
    .catch(granted.reject)
  return { granted: granted.promise, release: released.resolve, users: 0 }
}

/**
 * Holds the lock for a change, from reading its row to writing it. A window asks for the lock once, however many of its
 * changes are under way or lie in each other: a second request would wait behind a snapshot that waits for the first.
 */
export async function withRecords<T>(work: () => Promise<T>): Promise<T> {
  const joined = (hold ??= takeShared())
  ++joined.users
  try {
    await joined.granted
    return await work()
  } finally {
    if (--joined.users === 0) {
      hold = undefined
      joined.release()
    }
  }
}

/**
 * Does the work while no record is changed elsewhere. The work has to write by `runBatch`: `batch` and `inTurn` would
 * wait until the work has ended.
 */
export const withRecordsAlone = async <T>(work: () => Promise<T>): Promise<T> =>
  navigator.locks.request(name, work)
