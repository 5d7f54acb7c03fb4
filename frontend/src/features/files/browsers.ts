import { callCommand } from '@/bridge'

import { useSessionStore } from '../session/store'
import type { Tab } from '../session/types'
import { createBrowser, type Browser } from './browser'
import { serverSide, thisComputer } from './side'
import type { FileSession } from '../sftp/store'

const ignore = () => {}

/** What the panes show, by the ids of their tabs. The files page has no tab, and its local pane has the id `area`. */
const local = new Map<string, Browser>()
const remote = new Map<string, Browser>()
const area = 'area'

/** Keeps the folder in the tab's record, where a page that is loaded again finds it. */
function keepFolder(tabId: string, key: 'currentDirectory' | 'localCurrentDirectory', path: string) {
  const { getTab, updateTab } = useSessionStore.getState()
  if (getTab(tabId)) void updateTab(tabId, { metadata: { [key]: path } }).catch(ignore)
}

export function localBrowser(tab?: Tab): Browser {
  const id = tab?.id ?? area
  let browser = local.get(id)
  if (!browser) {
    browser = createBrowser(thisComputer, path => keepFolder(id, 'localCurrentDirectory', path))
    local.set(id, browser)
    void browser.go(tab?.metadata.localCurrentDirectory ?? '~')
  }
  return browser
}

export const remoteBrowser = (tabId: string) => remote.get(tabId)

/** Shows the session in its tab. A tab that shows a folder already stays there, and a new one opens `folder`. */
export function browseSession(session: FileSession, folder: string) {
  const { tabId } = session
  const side = serverSide(session)
  const known = remote.get(tabId)
  const browser =
    known ??
    createBrowser(side, path => {
      keepFolder(tabId, 'currentDirectory', path)
      const sessionId = browser.getState().side.sessionId!
      void callCommand('sftp_set_current_directory', { sessionId, path }).catch(ignore)
    })
  remote.set(tabId, browser)
  browser.setState({ side })
  void (known?.getState().path ? browser.readAgain() : browser.go(folder))
  browser.askForTools()
}

function closeBrowsers(isOver: (id: string) => boolean) {
  for (const browsers of [local, remote])
    for (const [id, browser] of browsers) {
      if (!isOver(id)) continue
      browser.close()
      browsers.delete(id)
    }
}

export const closeAllBrowsers = () => closeBrowsers(() => true)

// A tab's browsers close only once the tab has gone: until then it is still drawn, and would make new ones.
useSessionStore.subscribe(({ getWindowSessionTabs, currentWindowId }) => {
  const here = new Set(getWindowSessionTabs(currentWindowId).map(({ id }) => id))
  closeBrowsers(id => id !== area && !here.has(id))
})
