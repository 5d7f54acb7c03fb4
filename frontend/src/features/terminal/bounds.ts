import type { Terminal } from '@xterm/xterm'

import { coreOf, type Core, type Line, type Parameters } from './internals'
import { turns } from './turns'

/** The longest letter with its marks, in UTF-16 units: enough for every script. */
const longestLetter = 8
/** The flags of regions are spelled with these invisible letters, and are longer. */
const firstTag = 0xe0020
const longestFlag = 16
const mostLinks = 2000
const mostLinesOfLink = 16
const longestAddress = 8192
/** Enough for a number and a value for each of the 256 colours. */
const mostColourParts = 512
/** How many bytes are handled at a time: even when each of them asks for much, that takes less than a moment. */
const sliceSize = 2048

/**
 * xterm.js does whatever a server asks, however long that takes, and the page stands still meanwhile. These bounds
 * keep out only what nobody could read or use.
 */
export function boundOutput(term: Terminal) {
  const core = coreOf(term)
  boundTurns(term, core)
  boundRepeatCounts(core)
  boundMarks(core)
  boundLinks(core)
  boundResets(term, core)
  boundModes(core)
}

/**
 * A few bytes can ask for as much work as a screen full of text, and xterm.js carries out a whole piece of output in one
 * go. Here the page draws and hears its user in between when a piece takes long.
 */
function boundTurns(term: Terminal, { _inputHandler: handler, _writeBuffer: output }: Core) {
  const parse = handler.parse
  let done = 0
  const importance = () =>
    term.element?.contains(document.activeElement) ? 2 : term.element?.isConnected ? 1 : 0
  handler.parse = (piece, answer) => {
    const wait = () => {
      turns.wait({ work: () => output._innerWrite(0, answer), importance })
      return new Promise<never>(() => {}) // until then xterm.js does nothing with the output
    }
    if (!turns.begin()) return wait()
    while (done < piece.length) {
      const waiting = parse.call(handler, piece.slice(done, done + sliceSize), answer)
      if (waiting) return waiting // xterm.js comes back with the same piece, and goes on within the slice
      done += sliceSize
      if (done < piece.length && turns.isOver()) return wait()
    }
    done = 0
    turns.end()
  }
}

/** Some control sequences (ECMA-48) are carried out as many times as their count says, up to two billion. */
function boundRepeatCounts(core: Core) {
  // Beyond the size of the screen a count changes nothing.
  const bounds = {
    b: () => core.cols * core.rows, // REP
    IZ: () => core.cols, // CHT, CBT
    LMST: () => core.rows, // IL, DL, SU, SD
  }
  for (const [finals, bound] of Object.entries(bounds))
    for (const final of finals)
      core.registerCsiHandler({ final }, ({ params }) => {
        params[0] = Math.min(params[0]!, bound())
        return false // then xterm.js's own handler runs
      })
}

const boundLines = new WeakSet<Line>()

/** The web view's time to draw or select a letter grows faster than the square of its number of combining marks. */
function boundMarks(core: Core) {
  const line = Object.getPrototypeOf(core.buffer.lines.get(0)) as Line // the lines of all terminals share it
  if (!boundLines.has(line)) {
    const join = line.addCodepointToCell
    line.addCodepointToCell = function (column, code, width) {
      const letter = this.getString(column)
      if (letter.length >= (code < firstTag ? longestLetter : longestFlag)) return
      join.call(this, column, code, width)
      // A text that grew piece by piece is kept as all its pieces, which take ten times the memory of a whole one. So it
      // is made whole every few marks.
      if (letter.length % 4 > 1) this._combined[column] = [letter, String.fromCodePoint(code)].join('')
    }
    boundLines.add(line)
  }

  // A combining mark after a control sequence would get a cell of its own, which is never drawn, but is selected.
  const { _inputHandler: handler, unicodeService: unicode } = core
  const parser = handler._parser
  parser.setPrintHandler((codes, start, end) => {
    if (codes[start]! >= 0x300 && !parser.precedingJoinState && unicode.wcwidth(codes[start]!) === 0) {
      const { x, y, ybase, lines } = core.buffer
      if (x > 0) parser.precedingJoinState = (lines.get(ybase + y)!.getWidth(x - 1) || 2) << 1
      else while (start < end && unicode.wcwidth(codes[start]!) === 0) ++start
    }
    if (start < end) handler.print(codes, start, end)
  })
}

/** xterm.js keeps a marker for each line of each link, and moves all of them with each new line. */
function boundLinks(core: Core) {
  const links = core._oscLinkService
  const register = links.registerLink
  const addLine = links.addLineToLink
  const isFull = () => core.buffer.markers.length >= mostLinks
  let refused = 0

  // xterm.js would keep all that came with the address, too. Such a link ends the one before and is none itself.
  core.registerOscHandler(8, data => data.length > longestAddress && core._inputHandler.setHyperlink(';'))
  // The link number 0 means that the text has no link.
  links.registerLink = data => {
    if (isFull() && refused++ % mostLinks === 0) forgetOverwritten(core)
    return isFull() ? 0 : register.call(links, data)
  }
  links.addLineToLink = (id, row) => {
    addLine.call(links, id, row)
    const lines = links._dataByLinkId.get(id)?.lines
    if (lines && lines.length > (isFull() ? 1 : mostLinesOfLink)) lines[0]!.dispose()
  }
}

/**
 * Frees the markers of links whose text was overwritten. xterm.js frees only those of lines that scroll out or are
 * erased whole.
 */
function forgetOverwritten({ buffer, _oscLinkService: links }: Core) {
  const here = new Set(buffer.markers)
  const shown = new Map<number, Set<number | undefined>>()
  for (const { id, lines } of [...links._dataByLinkId.values()])
    for (const marker of lines.filter(marker => here.has(marker))) {
      const ids = shown.get(marker.line) ?? linksOn(buffer.lines.get(marker.line))
      shown.set(marker.line, ids)
      if (!ids.has(id)) marker.dispose()
    }
}

function linksOn(line: Line | undefined): Set<number | undefined> {
  const cells = Array.from({ length: line?.length ?? 0 }, () => ({}) as { extended?: { urlId: number } })
  cells.forEach((cell, column) => line!.loadCell(column, cell))
  return new Set(cells.map(({ extended }) => extended?.urlId))
}

/** A reset builds the terminal anew, and a change of colours its style sheet: each is as slow as printing much text. */
function boundResets({ parser }: Terminal, { buffers }: Core) {
  parser.registerEscHandler({ final: 'c' }, () => {
    // The marker of a link would keep the whole text from before the reset in memory.
    for (const buffer of [buffers.normal, buffers.alt]) buffer.clearAllMarkers()
    return giveWay()
  })
  for (const code of [4, 10, 11, 12, 104, 110, 111, 112])
    parser.registerOscHandler(
      code,
      data => data.split(';', mostColourParts + 1).length > mostColourParts || giveWay(),
    )
}

/**
 * Two modes (DECSET 12, LNM) are options of xterm.js, too, and each change of an option builds the style sheet anew. One
 * that stands already, as after this, is no change.
 */
function boundModes(core: Core) {
  const { rawOptions: options } = core.optionsService
  for (const [final, isOn] of [
    ['h', true],
    ['l', false],
  ] as const) {
    core.registerCsiHandler({ prefix: '?', final }, modes => {
      if (has(modes, 12)) options.cursorBlink = isOn
      return false // then xterm.js's own handler runs
    })
    core.registerCsiHandler({ final }, modes => {
      if (has(modes, 20)) options.convertEol = isOn
      return false
    })
  }
}

const has = ({ params, length }: Parameters, mode: number) => params.subarray(0, length).includes(mode)

let lastTurn = 0

/** Lets the page draw and hear its user between two resets or changes of colours, when those come by the thousand. */
function giveWay(): boolean | Promise<boolean> {
  const now = performance.now()
  if (now - lastTurn < 50) return false
  lastTurn = now
  return Promise.resolve(false)
}
