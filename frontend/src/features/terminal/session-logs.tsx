import { ScrollText } from 'lucide-react'
import { create } from 'zustand'

import { callCommand, listenEvent } from '@/bridge'
import type { SessionLogStatus } from '@/bridge/commands.gen'
import { classes } from '@/ui/classes'
import { toast } from '@/ui/notices'
import { Tooltip } from '@/ui/tooltip'

import { useSessionStore } from '../session/store'

/** The files that sessions are being written to, by the ids of the sessions. */
const useLogFiles = create<{ paths: Record<string, string> }>(() => ({ paths: {} }))

function note({ sessionId, state, path }: SessionLogStatus) {
  const { [sessionId]: _, ...others } = useLogFiles.getState().paths
  useLogFiles.setState({ paths: state === 'on' && path ? { ...others, [sessionId]: path } : others })
}

let following: Promise<void> | undefined

/** Keeps up with which sessions are being logged. Further calls in the same page do nothing. */
export const followSessionLogs = () => (following ??= follow())

async function follow() {
  await listenEvent('ssh-session-log', ({ payload: log }) => {
    note(log)
    tellLogFailure(log)
  })
  for (const log of await callCommand('ssh_session_logs')) note(log)
}

/** Tells that a session is no longer logged; its terminal goes on. Only the window with the terminal tells it. */
export function tellLogFailure(log: SessionLogStatus | null) {
  if (log?.state !== 'failed') return
  const { getWindowSessionTabs, currentWindowId } = useSessionStore.getState()
  const tab = getWindowSessionTabs(currentWindowId).find(tab => tab.sshSessionId === log.sessionId)
  if (tab) toast.error(`Could not log the session of ${tab.title}`, { description: log.error })
}

export function LogMark({ sessionId, className }: { sessionId: string | null; className?: string }) {
  const path = useLogFiles(({ paths }) => sessionId && paths[sessionId])
  if (!path) return null
  return (
    <Tooltip text={<bdi className="wrap-anywhere">Logged to {path}</bdi>}>
      <ScrollText
        size={14}
        role="img"
        aria-label={`Logged to ${path}`}
        className={classes('shrink-0', className)}
      />
    </Tooltip>
  )
}
