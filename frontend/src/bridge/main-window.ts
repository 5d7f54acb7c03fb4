import { emitEventTo } from './events'
import { shell } from './shell'

export const mainWindow = 'main'

/** A page outside of the program counts as the main window. */
export function isMainWindow(): boolean {
  return (window.__VELITH_SHELL__?.label ?? mainWindow) === mainWindow
}

/** Brings the main window forward, also when it was closed. */
export async function showMainWindow() {
  try {
    await shell().call('show_main_window')
  } catch (failure) {
    console.warn('[MainWindow] Not shown:', failure)
  }
}

/** Brings the main window forward with its hosts. */
export async function requestMainWindowHosts() {
  await showMainWindow()
  try {
    await emitEventTo(mainWindow, 'main-window:show-hosts', null)
  } catch (failure) {
    console.warn('[MainWindow] Hosts page not requested:', failure)
  }
}
