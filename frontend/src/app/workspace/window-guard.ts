import { callCommand, listenWindowEvent, shell, useSubscription, type Release } from '@/bridge'
import { reportFailure } from '@/ui/notices'

import { useFileEditorStore } from '@/features/editor/store'
import { savesUnderWay, useCopies } from '@/features/programs/copies'
import { useIsWorking } from '@/features/records/work'
import { useSessionStore } from '@/features/session/store'
import { abandonConnecting } from '@/features/session/tab-actions'
import { allQueued, cancelUnfinished, useHasUnfinished } from '@/features/transfers/store'
import { useTunnels } from '@/features/tunnels/store'
import { handedOver, useHasParkedUnsaved } from '@/features/windows/hand-over'

import { isRunning } from './losses'
import { closeAfterQuestion } from './window-closing'

/**
 * When the main window is closed, it asks this page first only while there is something to lose. Else it closes at
 * once, even when the page hangs.
 */
export function useWindowGuard() {
  const reasons = [
    useSessionStore(store =>
      store.getWindowSessionTabs(null).some(tab => isRunning(tab) || tab.status === 'connecting'),
    ),
    useTunnels(({ running }) => running.some(({ forwards }) => forwards.length > 0)),
    useFileEditorStore(({ files }) => Object.values(files).some(file => file.isDirty)),
    useCopies(({ copies }) => Object.keys(copies).length > 0),
    useHasUnfinished(),
    useIsWorking(),
    useHasParkedUnsaved(),
  ]
  const isNeeded = reasons.includes(true)
  useSubscription(() => {
    if (!isNeeded) return Promise.resolve(async () => {})
    return (listening = listenWindowEvent(
      'window-close-requested',
      () => void closeMainWindow().catch(reportFailure('Could not close the window')),
    ))
  }, [isNeeded])
}

let listening: Promise<Release> | undefined
let closing: Promise<boolean> | undefined

/** Closes the main window. If it is asked to close again meanwhile, both requests get the same outcome. */
const closeMainWindow = () =>
  (closing ??= closeAfterQuestion(async isLast => {
    const saves = savesUnderWay()
    const { getWindowSessionTabs } = useSessionStore.getState()
    if (isLast) await cancelUnfinished()
    else await Promise.all([abandonConnecting(getWindowSessionTabs(null)), allQueued(), handedOver()])
    await saves
    await listening?.then(release => release())
    await callCommand('plugin:window|close', { label: shell().label })
    return new Promise(() => {}) // holds the lock until the page is gone: other windows close only after that
  }).finally(() => (closing = undefined)))
