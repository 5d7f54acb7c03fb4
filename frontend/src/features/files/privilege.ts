// A session's way to root and back. The password passes through here, and stays in no store.
import { callCommand } from '@/bridge'
import type { SftpSessionInfo } from '@/bridge/commands.gen'
import { reportFailure } from '@/ui/notices'

import { useSessionStore } from '../session/store'
import { askServer, getSession, putSession } from '../sftp/store'
import type { Browser } from './browser'

/** What the session can be switched to now, if anything. */
export function switchOffered(sessionId: string | undefined): 'elevate' | 'drop' | undefined {
  const session = getSession(sessionId ?? '')
  if (!session || session.isLost) return undefined
  const { privilegeMode, elevatedVia, username } = session.info
  if (elevatedVia) return 'drop'
  return privilegeMode === 'standard' && username !== 'root' ? 'elevate' : undefined
}

/** Calls `askForPassword` when sudo wants one. */
export async function switchPrivilege(browser: Browser, askForPassword: () => void) {
  const offered = switchOffered(browser.getState().side.sessionId)
  if (offered === 'drop') await dropRoot(browser)
  if (offered === 'elevate' && (await elevate(browser)) === 'passwordRequired') askForPassword()
}

/** Nothing after a failure, which a notice tells. */
export const elevate = (browser: Browser, password?: string) =>
  switching(browser, 'elevate', 'Could not elevate to root', async sessionId => {
    const outcome = await callCommand('sftp_enable_elevation', { sessionId, password })
    if (outcome.status === 'elevated') takeOver(browser, outcome.session)
    return outcome.status
  })

const dropRoot = (browser: Browser) =>
  switching(browser, 'drop', 'Could not drop root', async sessionId =>
    takeOver(browser, await callCommand('sftp_disable_elevation', { sessionId })),
  )

async function switching<T>(
  browser: Browser,
  way: 'elevate' | 'drop',
  failureTitle: string,
  work: (sessionId: string) => Promise<T>,
): Promise<T | undefined> {
  const { side, switching } = browser.getState()
  const sessionId = side.sessionId!
  if (switching) return undefined
  browser.setState({ switching: way })
  try {
    return await askServer(sessionId, work(sessionId))
  } catch (failure) {
    if (getSession(sessionId)) reportFailure(failureTitle)(failure)
    return undefined
  } finally {
    browser.setState({ switching: undefined })
  }
}

function takeOver(browser: Browser, info: SftpSessionInfo) {
  // Its tab or its account has gone meanwhile.
  const session = getSession(info.sessionId)
  if (!session) return
  putSession({ ...session, info })
  const metadata = { privilegeMode: info.privilegeMode, elevatedVia: info.elevatedVia ?? null }
  useSessionStore
    .getState()
    .updateTab(session.tabId, { metadata })
    .catch(reportFailure('Could not update the tab'))
  void browser.readAgain()
  browser.askForTools()
}
