import type { SessionEnd } from '@/bridge/commands.gen'
import { ownEnd } from '@/bridge/failure-texts'

/** How a session has ended, for the person who had it. */
export function endText(end: SessionEnd | null): string {
  if (!end?.lost) return end?.exitStatus ? `${ownEnd} with status ${end.exitStatus}` : ownEnd
  const texts: Record<string, string | undefined> = {
    timedOut: 'The host stopped responding',
    unreachable: "The host can't be reached",
    reset: 'The connection was reset',
    ended: 'The host closed the connection',
    // The words are the host's, and must not pass for velith's own.
    closedByHost: end.lost.message && `The host closed the connection: "${end.lost.message}"`,
  }
  return texts[end.lost.kind] || 'The connection was lost'
}
