// Only the main window's page hears from the server. While that is closed, the other windows ask whether this device was
// signed out.
import { isWindowOpen, mainWindow, reopenMainWindow } from '@/bridge'
import { useAccount } from '@/features/account/store'
import { getSession } from '@/features/server/session'

const pause = 30_000

async function look() {
  const { account } = useAccount.getState()
  if (!account?.server || (await isWindowOpen(mainWindow))) return
  // The page of the main window finds that out as well, and closes the vault. Where the server has merely lost the
  // session, the vault stays open while it is in use, so nothing is to be done.
  if ((await getSession(account.userId)) === 'revoked') await reopenMainWindow()
}

/** Gives the function that ends it. */
export function watchSession(): () => void {
  const timer = setInterval(() => void look().catch(() => {}), pause)
  return () => clearInterval(timer)
}
