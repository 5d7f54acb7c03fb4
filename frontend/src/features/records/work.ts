// Counts imports and exports that are running, perhaps after their dialog was closed. The end of the page would cut them
// off, so closing the window asks first, and a restart for an update waits.
import { create } from 'zustand'

/** Gives a store of how many pieces of work are running, and the function that counts one of them. */
export function countWork() {
  const useRunning = create(() => 0)
  async function whileWorking<T>(work: () => Promise<T>): Promise<T> {
    useRunning.setState(running => running + 1)
    try {
      return await work()
    } finally {
      useRunning.setState(running => running - 1)
    }
  }
  return [useRunning, whileWorking] as const
}

const [useRunning, count] = countWork()

/**
 * Counts the work as running. Not for writing to a folder that the person chose: if its drive no longer answers, that
 * never ends, and velith could never restart for an update.
 */
export const whileWorking = count

export const isWorking = () => useRunning.getState() > 0

export const useIsWorking = () => useRunning(running => running > 0)
