import type { Terminal } from '@xterm/xterm'

import { rendererOf } from './measuring'

/** How many pieces of text a frame draws before it leaves the other rows to the next one. */
const mostPieces = 2000

/**
 * Where the colour changes a new piece of text begins, and the web view takes its time for each. A large screen on which
 * every letter has a colour of its own would take it many seconds, and a server can send one such screen after the other.
 * Here each frame draws only some of these rows, so that the page hears its user in between.
 */
export function boundDrawing(term: Terminal) {
  const renderer = rendererOf(term)
  const draw = renderer.renderRows
  let next = 0 // the row that has waited longest
  renderer.renderRows = (start, end) => {
    const first = next > start && next <= end ? next : start
    let row = first
    for (let pieces = 0; row <= end && pieces < mostPieces; ++row) {
      draw.call(renderer, row, row)
      pieces += renderer._rowElements[row]?.childElementCount ?? 0
    }
    next = row > end ? 0 : row
    if (row <= end) term.refresh(first > start ? start : row, end)
    else if (first > start) term.refresh(start, first - 1)
  }
}

/**
 * xterm.js draws each row with new elements. The web view frees those that had a style of their own long after they have
 * gone, and their memory only in part. So a row gets elements that have been on the screen before.
 */
export function reuseElements(term: Terminal) {
  const renderer = rendererOf(term)
  const draw = renderer.renderRows
  const spare: Element[] = []
  renderer._rowFactory._document = { createElement: name => spare.pop() ?? document.createElement(name) }
  renderer.renderRows = (start, end) => {
    for (const row of renderer._rowElements.slice(start, end + 1)) {
      const drawn = [...row.children]
      row.replaceChildren()
      for (const element of drawn) for (const name of ['class', 'style']) element.removeAttribute(name)
      spare.push(...drawn.reverse())
    }
    draw.call(renderer, start, end)
  }
}
