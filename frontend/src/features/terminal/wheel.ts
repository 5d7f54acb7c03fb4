import type { Terminal } from '@xterm/xterm'

/** How many lines a notch of the wheel moves in a program: as many as in the terminal's own scrollback. */
const linesOfNotch = 3

/** How many pixels a notch of a wheel has at least. A trackpad reports less at once. */
const leastNotch = 50

/** `less`, `man` and their like get the wheel as arrow keys. xterm.js alone would press only one for each notch. */
export function scrollPrograms(term: Terminal) {
  term.attachCustomWheelEventHandler(event => {
    const isForKeys = term.buffer.active.type === 'alternate' && term.modes.mouseTrackingMode === 'none'
    if (!isForKeys || event.shiftKey || Math.abs(event.deltaY) < leastNotch) return true
    const arrow = `\x1b${term.modes.applicationCursorKeysMode ? 'O' : '['}${event.deltaY < 0 ? 'A' : 'B'}`
    term.input(arrow.repeat(linesOfNotch))
    event.preventDefault()
    return false
  })
}
