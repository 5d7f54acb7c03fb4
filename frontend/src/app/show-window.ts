import { callCommand, shell } from '@/bridge'

/**
 * Whether this window was opened hidden, for the back end to show it later. This is read while the script loads, since
 * the first redirect drops the query.
 */
export const isHiddenStart = new URLSearchParams(location.search).get('startHidden') === '1'

let isShown = false

/** Called by each page that may render first, so that the window never shows blank. */
export function showWindow() {
  if (isShown || isHiddenStart) return
  isShown = true
  callCommand('plugin:window|show', { label: shell().label }).catch(failure =>
    console.error('[RootLayout] Failed to show window:', failure),
  )
}
