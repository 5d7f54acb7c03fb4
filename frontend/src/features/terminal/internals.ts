// The parts of xterm.js and its search that velith needs and that their public interfaces hide. An update of either can
// change any of them.
import type { SearchAddon } from '@xterm/addon-search'
import type { IDisposable, IMarker, Terminal } from '@xterm/xterm'

export const coreOf = (term: Terminal) => (term as unknown as { _core: Core })._core
export const engineOf = (search: SearchAddon) => (search as unknown as { _engine: SearchEngine })._engine

export interface Core {
  cols: number
  rows: number
  buffer: Buffer
  buffers: { normal: Buffer; alt: Buffer; resize(cols: number, rows: number): void }
  coreService: { isCursorHidden: boolean; onUserInput(listener: () => void): IDisposable }
  registerCsiHandler(id: { prefix?: string; final: string }, handler: (given: Parameters) => boolean): void
  registerOscHandler(code: number, handler: (data: string) => boolean): void
  optionsService: { rawOptions: { cursorBlink: boolean; convertEol: boolean } }
  unicodeService: { wcwidth(code: number): number }
  _inputHandler: {
    parse(piece: Uint8Array | string, answer?: boolean): void | Promise<boolean>
    print(codes: Uint32Array, start: number, end: number): void
    _parser: { precedingJoinState: number; setPrintHandler(print: Core['_inputHandler']['print']): void }
    setHyperlink(data: string): boolean
  }
  _oscLinkService: LinkService
  _writeBuffer: { _innerWrite(lastTime: number, answer?: boolean): void }
  /** There is a renderer once the terminal has been shown. */
  _renderService: { _renderer: { value?: Renderer }; _pausedResizeTask: { flush(): void } }
  _selectionService: { refresh(isOffered: boolean): void; _handleMouseUp(event: MouseEvent): void }
}

/** Of a control sequence. */
export interface Parameters {
  length: number
  params: Int32Array
}

export interface Buffer {
  x: number
  y: number
  ybase: number
  /** The first row in sight. */
  ydisp: number
  /** Of the cursor that a program has left for its own screen, counted from the first line of all. */
  savedY: number
  lines: { length: number; get(row: number): Line | undefined; push(line: Line): void }
  markers: IMarker[]
  addMarker(row: number): IMarker
  clearAllMarkers(): void
  getNullCell(): Cell
  getBlankLine(colours: Cell): Line
}

/** An empty one, without colours. */
type Cell = object

export interface Line {
  length: number
  /** Whether it goes on with the text of the row above. */
  isWrapped: boolean
  getWidth(column: number): number
  getString(column: number): string
  /** The letters that have marks, by their columns. */
  _combined: Record<number, string>
  addCodepointToCell(column: number, code: number, width: number): void
  /** Writes the cell's data into `cell`, and `extended` only where there is more than colours. */
  loadCell(column: number, cell: { extended?: { urlId: number } }): void
}

interface LinkService {
  _dataByLinkId: Map<number, { id: number; lines: IMarker[] }>
  registerLink(data: { id?: string; uri: string }): number
  addLineToLink(id: number, row: number): void
}

export interface Renderer {
  _widthCache: WidthCache
  _rowElements: HTMLElement[]
  _rowFactory: { _document: { createElement(name: string): Element } }
  _selectionRenderModel: { clear(): void }
  handleCharSizeChanged(): void
  renderRows(start: number, end: number): void
}

interface WidthCache {
  _measureElements: HTMLElement[]
  _holey: Map<string, number>
  /** Measures what it doesn't know yet. */
  get(text: string, isBold: number, isItalic: number): number
  /** The variant is 1 for bold, plus 2 for italic. */
  _measure(text: string, variant: number): number
  clear(): void
}

export interface SearchPosition {
  startRow: number
  startCol: number
}

type CachedLine = [text: string, rowStarts: number[]]

interface SearchEngine {
  _findInLine(
    text: string,
    from: SearchPosition,
    options?: { caseSensitive?: boolean },
    isUpwards?: boolean,
  ): unknown
  _bufferColsToStringOffset(row: number, columns: number): number
  _lineCache: {
    initLinesCache(): void
    _destroyLinesCache(): void
    getLineFromCache(row: number): CachedLine | undefined
    setLineInCache(row: number, line: CachedLine): void
    translateBufferLineToStringWithWrap(row: number, trimsEnd: boolean): CachedLine
  }
}
