// A busy dialog can be closed, and its work goes on unseen. A restart for an update waits for it.
let running = 0

export const isWorking = () => running > 0

/** Not for work that waits for a folder: a drive that has gone would hold up the update for ever. */
export async function whileWorking<T>(work: () => Promise<T>): Promise<T> {
  running++
  try {
    return await work()
  } finally {
    running--
  }
}
