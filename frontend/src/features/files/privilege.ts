// Switches a session to root and back. sudo's password passes through here, and stays in no store.
import { callCommand, errorText, listenEvent } from '@/bridge'
import type { Commands, SftpSessionInfo } from '@/bridge/commands.gen'
import { wasGivenUp } from '@/bridge/failure-texts'
import { reportFailure } from '@/ui/notices'

import { attend } from '../connecting/attempts'
import { announcePrivilege, askServer, getSession, hostOf, keepPrivilege, putSession } from '../sftp/store'
import type { Browser } from './browser'
import { remoteBrowser } from './browsers'

export type ElevationStatus = Commands['sftp_enable_elevation']['answer']['status']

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

/**
 * sudo gets the password only once the server's key is confirmed, about which nobody was asked after a login by key.
 * Gives nothing if the person doesn't trust it.
 */
async function enableElevation(sessionId: string, password: string | undefined) {
  const enable = () => callCommand('sftp_enable_elevation', { sessionId, password })
  const { host } = hostOf(sessionId)
  try {
    return await (host ? attend(host, sessionId, enable, {}) : enable())
  } catch (failure) {
    if (wasGivenUp(errorText(failure))) return undefined
    throw failure
  }
}

/** Gives nothing after a failure, of which a notice tells. */
export const elevate = (browser: Browser, password?: string) =>
  switching(browser, 'elevate', 'Could not elevate to root', async sessionId => {
    const { info } = getSession(sessionId)!
    // The tab's record says "elevated" before the session is root: if the page is loaded again meanwhile, it must not
    // show root as standard.
    await keepPrivilege(sessionId, { privilegeMode: 'elevated' })
    const standard: SftpSessionInfo = { ...info, privilegeMode: 'standard', elevatedVia: undefined }
    const outcome = await enableElevation(sessionId, password).catch(failure => {
      takeInfo(standard)
      throw failure
    })
    if (outcome?.status === 'elevated') takeOver(browser, outcome.session)
    else takeInfo(standard)
    return outcome?.status
  })

/** Asks for root again if the page was loaded again before the answer to its first try came. */
export function finishElevation(browser: Browser) {
  const session = getSession(browser.getState().side.sessionId ?? '')
  if (!session || session.isLost) return
  const { privilegeMode, elevatedVia, username } = session.info
  if (privilegeMode === 'elevated' && !elevatedVia && username !== 'root') void elevate(browser)
}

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
  if (!takeInfo(info)) return
  void browser.readAgain()
  browser.askForTools()
}

/** Keeps what the back end says of a session. False when its tab or its account has gone meanwhile. */
function takeInfo(info: SftpSessionInfo): boolean {
  const session = getSession(info.sessionId)
  if (!session) return false
  putSession({ ...session, info })
  keepPrivilege(info.sessionId, info).catch(reportFailure('Could not update the tab'))
  return true
}

/** Makes a session root whose file tab can be here, in another window, or closed. */
export function elevateSession(sessionId: string, password?: string) {
  const browser = remoteBrowser(getSession(sessionId)?.tabId ?? '')
  return browser ? elevate(browser, password) : elevateElsewhere(sessionId, password)
}

async function elevateElsewhere(sessionId: string, password?: string) {
  try {
    const outcome = await enableElevation(sessionId, password)
    if (outcome?.status === 'elevated') await announcePrivilege(outcome.session)
    return outcome?.status
  } catch (failure) {
    reportFailure('Could not elevate to root')(failure)
    return undefined
  }
}

/** A file tab shows at once whether it acts as root, since it deletes as root too. */
export const followPrivilege = () =>
  listenEvent('sftp://privilege-switched', ({ payload }) => {
    const browser = remoteBrowser(getSession(payload.sessionId)?.tabId ?? '')
    if (browser) takeOver(browser, payload)
  })
