import type { Terminal } from '@xterm/xterm'

/** As far as a notch moves the text that has scrolled away. */
const linesOfNotch = 3

/** What a trackpad reports at once is less. */
const leastNotch = 50

/** `less`, `man` and their like get the wheel as arrow keys. xterm.js presses one for each notch. */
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
