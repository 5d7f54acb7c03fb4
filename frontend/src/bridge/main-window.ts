import { callCommand } from './commands'
import { mainWindowCommands, type Commands } from './commands.gen'
import { emitEventTo, listenEventOnce } from './events'

export const mainWindow = 'main'

/** A page outside of the program counts as the main window. */
export function isMainWindow(): boolean {
  return (window.__VELITH_SHELL__?.label ?? mainWindow) === mainWindow
}

/** Whether this window may call the command. If not, it doesn't offer the actions that need it. */
export const mayCall = (command: keyof Commands) => isMainWindow() || !mainWindowCommands.includes(command)

/** Brings the main window forward, also when it was closed. */
export async function showMainWindow() {
  try {
    await callCommand('show_main_window')
  } catch (failure) {
    console.warn('[MainWindow] Not shown:', failure)
  }
}

/** Whether there is a window of that label, be it on the screen or hidden. */
export const isWindowOpen = (label: string) =>
  callCommand('plugin:window|outer_size', { label }).then(
    () => true,
    () => false,
  )

/** For the main window: whether closing the window of that label would lose something. */
export const hasUnsaved = (label: string) =>
  callCommand('plugin:window|has_unsaved', { label }).catch(() => false) // that window is gone

/** For the main window: whether the end of velith would cut off work of the window of that label. */
export const isWindowWorking = (label: string) =>
  callCommand('plugin:window|is_working', { label }).catch(() => false) // that window is gone

/** Opens the main window if it was closed, for work that only its page does. One that is open isn't brought forward. */
export async function reopenMainWindow() {
  if (!(await isWindowOpen(mainWindow))) await showMainWindow()
}

/** Brings the main window forward and tells it something. One that was closed hears of it once its page has loaded. */
export async function tellMainWindow(tell: (label: string) => Promise<void>) {
  try {
    const { promise: listens, resolve } = Promise.withResolvers<unknown>()
    if (await isWindowOpen(mainWindow)) resolve(null)
    else await listenEventOnce('main-window:listens', resolve)
    await showMainWindow()
    await listens
    await tell(mainWindow)
  } catch (failure) {
    console.warn('[MainWindow] Not told:', failure)
  }
}

/** Brings the main window forward with its hosts. */
export const requestMainWindowHosts = () =>
  tellMainWindow(label => emitEventTo(label, 'main-window:show-hosts', null))
