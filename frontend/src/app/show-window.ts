import { callCommand, shell } from '@/bridge'

/** Whether the back end shows this window, once it is needed. Read at once: the first redirect drops the query. */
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
