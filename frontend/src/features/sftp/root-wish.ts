import { create } from 'zustand'

interface Wish {
  sessionId: string
  /** What had the keyboard when somebody asked for root. */
  asker: Element | null
  end: (isRoot: boolean) => void
}

/** The session that is to act as root for a file that the login may not read or write. `RootQuestion` sees to it. */
export const useRootWish = create<{ wish?: Wish | undefined }>(() => ({}))

/** Resolves once the session acts as root, or won't. */
export const askForRoot = (sessionId: string) =>
  new Promise<boolean>(resolve =>
    useRootWish.setState({
      wish: {
        sessionId,
        asker: document.activeElement,
        end(isRoot) {
          useRootWish.setState({ wish: undefined })
          resolve(isRoot)
        },
      },
    }),
  )

/** Why something isn't saved that was opened as root: velith sends sudo's password to no new connection by itself. */
export const noLongerRoot = "It was opened as root, and the new connection isn't root"
