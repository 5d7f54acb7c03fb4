import { create } from 'zustand'

import { useAccount } from '../account/store'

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

/** Why something isn't saved that was opened as root: velith sends sudo's password to no new connection by itself. */
export const noLongerRoot = "It was opened as root, and the new connection isn't root"
