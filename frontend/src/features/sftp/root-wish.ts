import { create } from 'zustand'

import { callCommand } from '@/bridge'
import { reportFailure, toast } from '@/ui/notices'

import { useAccount } from '../account/store'
import { useSessionStore } from '../session/store'
import { announcePrivilege, hostOf } from './store'

interface Wish {
  sessionId: string
  /** What had the keyboard when somebody asked for root. */
  asker: Element | null
  end: (isRoot: boolean) => void
}

/** The session that is to act as root for a file that the login may not read or write. `RootQuestion` sees to it. */
export const useRootWish = create<{ wish?: Wish | undefined }>(() => ({}))

let latest: Promise<unknown> = Promise.resolve()

/** Resolves once the session acts as root, or won't. A second wish waits until the first has its answer. */
export function askForRoot(sessionId: string): Promise<boolean> {
  const asker = document.activeElement
  const isRoot = latest.then(() => new Promise<boolean>(resolve => show({ sessionId, asker, end: resolve })))
  latest = isRoot
  return isRoot
}

function show({ end, ...asked }: Wish) {
  const wish: Wish = {
    ...asked,
    end(isRoot) {
      if (useRootWish.getState().wish === wish) useRootWish.setState({ wish: undefined })
      end(isRoot)
    },
  }
  useRootWish.setState({ wish })
}

// Locking the vault ends the sessions, and whoever unlocks it must not hear that one of them can't become root.
useAccount.subscribe(({ account }, before) => {
  if (account?.userId !== before.account?.userId) useRootWish.getState().wish?.end(false)
})

/** Called after a save as root: what is uploaded next in the session's file tab would belong to root too. */
export function tellOfRoot(sessionId: string) {
  const tabs = useSessionStore.getState().getTabs()
  if (!tabs.some(tab => tab.sftpSessionId === sessionId)) return
  const drop = () => callCommand('sftp_disable_elevation', { sessionId }).then(announcePrivilege)
  toast(`The files of ${hostOf(sessionId).name} stay open as root`, {
    duration: 15_000,
    action: { label: 'Drop root', onClick: () => void drop().catch(reportFailure('Could not drop root')) },
  })
}

/**
 * Why something isn't saved that was open as root: somebody has dropped that, or the connection is a new one, to which
 * velith sends no password for sudo by itself.
 */
export const noLongerRoot = 'It was open as root, and no longer is'
