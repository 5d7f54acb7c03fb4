import { createStore } from 'zustand'

import { errorText } from '@/bridge'

import { useSettingsStore } from '../settings/settings-store'
import { liesIn, nameOf, parentOf } from './paths'
import {
  chosenRows,
  focusAfter,
  indexOf,
  only,
  pick,
  rowsOf,
  selectedRows,
  type Picking,
  type Selection,
  type View,
} from './rows'
import type { Entry, Side } from './side'
import { meansLost, onFolderChanged } from './store'

/** A folder as it was left. */
interface Place {
  path: string
  scrollTop?: number
  selection?: Selection
}

interface History {
  back: Place[]
  forward: Place[]
}

export type Naming = { kind: 'file' | 'folder' } | { kind: 'rename'; entry: Entry }

export interface BrowserState extends Selection, History {
  side: Side
  /** Empty until the first folder has answered. */
  path: string
  /** The folder that it is on its way to. */
  wanted: string | undefined
  failure: string | undefined
  entries: readonly Entry[]
  view: View
  rows: readonly Entry[]
  /** The name that is being typed. */
  naming: Naming | undefined
  /** Paths on their way out. */
  leaving: ReadonlySet<string>
  /** A new object each time that the list is to scroll, to a position or to the focused row. */
  scrollWish: { top: number } | { toFocus: true }
}

/** The chosen rows without those that are being deleted or moved. */
export const stayingChoice = (state: BrowserState) =>
  chosenRows(state.rows, state).filter(({ path }) => !state.leaving.has(path))

const nothingSelected: Selection = { selected: new Set(), focused: undefined, anchor: undefined }

/** A name that went must not be found selected when another file takes it. */
const namesLeft = (entries: readonly Entry[], selected: Selection['selected']) =>
  new Set(selectedRows(entries, selected).map(({ name }) => name))

/** How long the news of changed folders gather before one reading answers them all. */
const gathering = 150

export type Browser = ReturnType<typeof createBrowser>

/** What one pane shows and remembers. It lives as long as its tab, also while another tab is in front. */
export function createBrowser(side: Side, onArrive: (path: string) => void = () => {}) {
  const initial: BrowserState = {
    ...nothingSelected,
    side,
    path: '',
    wanted: undefined,
    failure: undefined,
    entries: [],
    view: {
      column: 'name',
      isDescending: false,
      filter: '',
      showsHidden: useSettingsStore.getState().showHiddenFiles,
    },
    rows: [],
    back: [],
    forward: [],
    naming: undefined,
    leaving: new Set(),
    scrollWish: { top: 0 },
  }
  const store = createStore(() => initial)
  const { getState: get, setState: set } = store

  /** The list writes it as it scrolls; nothing is drawn from it. */
  const scroll = { top: 0 }
  /** Only the last listing that was asked for counts. */
  let turn = 0
  let reading: Promise<void> | undefined
  let nextReading: Promise<void> | undefined

  function read(path: string, show: (listing: Pick<BrowserState, 'path' | 'entries' | 'failure'>) => void) {
    const mine = ++turn
    const { side } = get()
    reading = side
      .list(path)
      .then(
        listing => ({ ...listing, failure: undefined }),
        failure => ({ path, entries: [], failure: errorText(failure) }),
      )
      .then(listing => {
        if (mine !== turn) return
        reading = undefined
        // A lost session keeps its last listing.
        const isLost = side.sessionId !== undefined && meansLost(listing.failure ?? '')
        if (isLost && get().path) set({ wanted: undefined })
        else show(listing)
      })
    return reading
  }

  function here(): Place {
    const { path, selected, focused, anchor } = get()
    return { path, scrollTop: scroll.top, selection: { selected, focused, anchor } }
  }

  function arrive(place: Place, historyAt: (path: string) => History) {
    set({ wanted: place.path, naming: undefined })
    return read(place.path, listing => {
      const view = { ...get().view, filter: '' }
      const rows = rowsOf(listing.entries, view)
      const selection = place.selection ?? nothingSelected
      const selected = namesLeft(listing.entries, selection.selected)
      const focused = focusAfter([], rows, selection.focused)
      const scrollWish = place.scrollTop === undefined ? { toFocus: true as const } : { top: place.scrollTop }
      const history = historyAt(listing.path)
      set({
        ...listing,
        ...selection,
        ...history,
        view,
        rows,
        selected,
        focused,
        scrollWish,
        wanted: undefined,
        naming: undefined,
      })
      if (!listing.failure) onArrive(listing.path)
    })
  }

  const go = (path: string, selection?: Selection) =>
    arrive({ path, selection }, arrived => {
      const { path, failure, back, forward } = get()
      if (arrived === path) return { back, forward }
      return { back: path && !failure ? [...back, here()] : back, forward: [] }
    })

  function step(from: keyof History, to: keyof History) {
    const place = get()[from].at(-1)
    if (!place) return
    void arrive(place, () => {
      const history = { back: get().back, forward: get().forward }
      history[from] = history[from].slice(0, -1)
      if (!get().failure) history[to] = [...history[to], here()]
      return history
    })
  }

  function showRows(change: Partial<BrowserState>) {
    const { entries, view } = { ...get(), ...change }
    const rows = rowsOf(entries, view)
    set({ ...change, rows, focused: focusAfter(get().rows, rows, get().focused) })
  }

  /** Done once a listing shows that was asked for after this call. Selection, focus and position stay. */
  function readAgain(): Promise<void> {
    if (reading)
      return (nextReading ??= reading.then(() => {
        nextReading = undefined
        return readAgain()
      }))
    if (!get().path) return Promise.resolve()
    return read(get().path, listing => {
      if (listing.failure) return showRows(listing)
      const { selected, path, failure } = get()
      showRows({ ...listing, selected: namesLeft(listing.entries, selected) })
      if (failure || listing.path !== path) onArrive(listing.path)
    })
  }

  function changeView(change: Partial<View>) {
    showRows({ view: { ...get().view, ...change }, scrollWish: { toFocus: true } })
    const { rows, selected } = get()
    // Whoever filters is after the first match.
    if (change.filter && selected.size === 0) set({ focused: rows[0]?.name })
  }

  let gatherer: ReturnType<typeof setTimeout> | undefined
  const subscriptions = [
    onFolderChanged(changed => {
      const { side, path, wanted } = get()
      const sessionId = 'sessionId' in changed ? changed.sessionId : undefined
      if (sessionId !== side.sessionId || !liesIn(wanted ?? path, changed.folder)) return
      gatherer ??= setTimeout(() => {
        gatherer = undefined
        void readAgain()
      }, gathering)
    }),
    useSettingsStore.subscribe(({ showHiddenFiles }) => {
      if (showHiddenFiles !== get().view.showsHidden) changeView({ showsHidden: showHiddenFiles })
    }),
  ]

  return {
    ...store,
    scroll,
    go,
    readAgain,
    changeView,
    goBack: () => step('back', 'forward'),
    goForward: () => step('forward', 'back'),
    goUp() {
      const from = get().wanted ?? get().path
      if (from && parentOf(from) !== from) void go(parentOf(from), only(nameOf(from)))
    },
    pick: (place: number, how: Picking) =>
      set({ ...pick(get().rows, get(), place, how), scrollWish: { toFocus: true } }),
    beginNaming: (naming: Naming) =>
      set({ naming, scrollWish: naming.kind === 'rename' ? { toFocus: true } : { top: 0 } }),
    /** Selects the entry, also one that the filter would hide. */
    reveal(name: string) {
      if (indexOf(get().rows, name) < 0) changeView({ filter: '' })
      const at = indexOf(get().rows, name)
      if (at >= 0) set({ ...only(name), scrollWish: { toFocus: true } })
    },
    close() {
      turn++
      reading = undefined
      set({ path: '' })
      clearTimeout(gatherer)
      for (const release of subscriptions) release()
    },
  }
}
