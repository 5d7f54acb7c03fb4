// What somebody sends to a pane by a button, a key or a drop.
import { until } from '@/bridge'
import { toast } from '@/ui/notices'

import { countOf } from '../sftp/format'
import { getSession } from '../sftp/store'
import { announceNow, ledger } from '../transfers/ledger'
import type { Entry } from '../transfers/requests'
import { download, upload } from '../transfers/store'
import { writableFolder, type Browser } from './browser'
import type { Side } from './side'

/** A pane's first folder counts too. No key waits for that. */
const arrival = (browser: Browser) =>
  browser.arrival() ?? (browser.getState().path ? undefined : until(browser, ({ path }) => path !== ''))

/** The folder that shows, or the one that is on its way, unless it can't be opened or somebody turns away from it. */
const folderOf = (browser: Browser) =>
  new Promise<string | undefined>(resolve =>
    browser.inTurn(
      () => resolve(writableFolder(browser.getState())),
      () => arrival(browser),
      () => resolve(undefined),
    ),
  )

/**
 * The entries go into that folder, else into the one that the pane shows as somebody asks. If another one is on its way
 * there, they go there once it shows, however long that takes. If nothing comes of it, a notice says so. `areNamed` tells
 * later whether the entries have got their names.
 */
export async function send(
  from: Side,
  asked: readonly Entry[] | Promise<readonly Entry[]>,
  { browser, folder }: { browser: Browser; folder?: string },
  areNamed: Promise<boolean> | true = true,
) {
  const { wanted, path } = browser.getState()
  const destination = folder ?? folderOf(browser)
  const entries = await asked
  if (entries.length === 0) return
  const { side } = browser.getState()
  const paths = entries.map(entry => entry.path)
  const sessionId = from.sessionId ?? side.sessionId ?? ''
  const request = JSON.stringify([from.sessionId, paths, side.sessionId, folder ?? wanted ?? path])
  // Whoever asks for the same again, as nothing has happened yet, doesn't want it twice.
  if (ledger.waiting.has(request)) return
  ledger.waiting.set(request, sessionId)
  const [found, canGo] = await Promise.all([destination, areNamed])
  ledger.waiting.delete(request)
  announceNow()
  if (found && canGo)
    return from.sessionId ? download(from.sessionId, entries, found) : upload(side.sessionId!, entries, found)
  // Nobody misses what was closed with its tab.
  if (!getSession(sessionId)) return
  const what = entries.length === 1 ? `${entries[0]!.name} was` : `${countOf(entries.length, 'item')} were`
  toast.info(`${what} not ${from.sessionId ? 'downloaded' : 'uploaded'}`)
}
