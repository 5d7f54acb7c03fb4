// Counts what file panes delete, move, pack and unpack on servers. The end of velith would cut it off half-way, so a
// restart for an update waits.
import { countWork } from '../records/work'
import type { Side } from './side'

const [useServerWork, count] = countWork()

export { useServerWork }

export const isWorkingOnServers = () => useServerWork.getState() > 0

/** Counts the work if it is done on a server. A drive of this computer may never answer. */
export const whileWorkingOn = <T>({ sessionId }: Side, work: () => Promise<T>) =>
  sessionId ? count(work) : work()
