// What a file pane shows, and which of its rows are chosen. The next key is meant for the row that somebody chose last,
// whatever ends meanwhile. So work that ends with new entries selects them only if nobody has chosen since it began.
import { createStore } from 'zustand'

import { meansLost } from '@/bridge/failure-texts'

import { useSettingsStore } from '../settings/settings-store'
import { liesIn } from '../sftp/paths'
import type { Tools } from './archive-names'
import { nothingSelected, stateAtFirst, type BrowserState, type History, type Place } from './browser-state'
import { comingNames, type Naming, type NameWish } from './coming-names'
import { stepsInTurn } from './in-turn'
import { folderReader, type Listing } from './reading'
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
import { whileWorkingOn } from './server-work'
import type { Entry, Side } from './side'
import { travelling } from './travel'
import { onFolderChanged } from '../sftp/store'

export type { Work } from './browser-state'

/** The chosen rows without those that are being deleted or moved. */
export const stayingChoice = (state: BrowserState) =>
  chosenRows(state.rows, state).filter(({ path }) => !state.leaving.has(path))

/** The folder that shows, if files can be put there. */
export const writableFolder = ({ path, failure, archive }: BrowserState) =>
  path && !failure && !archive ? path : undefined

/** The selected names that are still there: a new file with the name of a deleted one must not come up selected. */
const namesLeft = (entries: readonly Entry[], selected: Selection['selected']) =>
  new Set(selectedRows(entries, selected).map(({ name }) => name))

/**
 * How many milliseconds reports of changed folders are collected before the folder is read again, once for all of them.
 */
const gathering = 150

export type Browser = ReturnType<typeof createBrowser>

/** What one pane shows and remembers. It lives as long as its tab, also while another tab is in front. */
export function createBrowser(side: Side, onArrive: (path: string) => void = () => {}) {
  const store = createStore(() => stateAtFirst(side))
  const { getState: get, setState: set } = store

  let toolsTurn = 0
  const names = comingNames()
  const { inTurn, goElsewhere } = stepsInTurn()

  /**
   * All that somebody chooses goes through here. `choice` counts it, so that work which ends later sees that they have gone
   * on.
   */
  function choose(change: Partial<BrowserState> | ((choice: number) => Partial<BrowserState>)) {
    const choice = get().choice + 1
    set({ ...(typeof change === 'function' ? change(choice) : change), choice })
  }

  const reader = folderReader(() => get().side)

  function read(place: Place, show: (listing: Listing) => void) {
    const { side } = get()
    return reader.read(place, listing => {
      // When the session is lost, its last listing stays in sight.
      const isLost = side.sessionId !== undefined && meansLost(listing.failure ?? '')
      if (isLost && get().path) {
        goElsewhere()
        set({ wanted: undefined })
      } else show(listing)
    })
  }

  /** Shows the folder to which somebody has come. On the way back it comes up as they left it. */
  function enter(listing: Listing, place: Place, history: History) {
    const view = { ...get().view, filter: '', given: [] }
    const rows = rowsOf(listing.entries, view)
    const selection = place.selection ?? nothingSelected
    const selected = namesLeft(listing.entries, selection.selected)
    const focused = focusAfter([], rows, selection.focused)
    const scrollWish = place.scrollTop === undefined ? { toFocus: true as const } : { top: place.scrollTop }
    choose({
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
    if (!listing.failure && !listing.archive) onArrive(listing.path)
  }

  const travel = travelling({ get, set, read, enter, goElsewhere })

  /** For whoever goes on in the folder that shows. */
  function stay() {
    set({ wanted: undefined })
    reader.endWait()
    void readAgain()
  }

  function showRows(change: Partial<BrowserState>) {
    const { entries, view, focused } = { ...get(), ...change }
    const rows = rowsOf(entries, view)
    set({ ...change, rows, focused: focusAfter(get().rows, rows, focused) })
  }

  /** Resolves when a listing shows that was asked for after this call. Selection, focus and position stay. */
  function readAgain(): Promise<void> {
    const later = reader.afterThis(readAgain)
    if (later) return later
    if (!get().path) return Promise.resolve()
    return read(get(), listing => {
      if (listing.failure) return showRows(listing)
      const { path, failure } = get()
      // A link may have taken the folder's place. What was chosen there isn't what has these names elsewhere.
      if (listing.path === path) {
        const chosen = names.follow(get(), listing.entries)
        showRows({ ...listing, ...chosen, selected: namesLeft(listing.entries, chosen.selected) })
      } else showRows({ ...listing, selected: new Set() })
      if (!listing.archive && (failure || listing.path !== path)) onArrive(listing.path)
    })
  }

  function changeView(change: Partial<View>) {
    showRows({ view: { ...get().view, ...change }, scrollWish: { toFocus: true } })
    const { rows, selected, focused } = get()
    // Somebody who filters most likely wants the first match, so it gets the focus.
    if (change.filter) choose({ focused: selected.size === 0 ? rows[0]?.name : focused })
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
    ...travel,
    inTurn,
    readAgain,
    changeView,
    pick(place: number, how: Picking) {
      const { rows, wanted } = get()
      if (wanted !== undefined && wanted === rows[place]?.path) return // one click more than it takes to open it
      goElsewhere()
      if (wanted !== undefined) stay()
      choose({ ...pick(rows, get(), place, how), scrollWish: { toFocus: true } })
    },
    pickAll: () => choose({ selected: new Set(get().rows.map(({ name }) => name)) }),
    /** Doesn't count as a choice: nobody has gone on to another row, so a new entry may still come up selected. */
    unselect: () => set({ selected: new Set() }),
    beginNaming(wish: NameWish) {
      const scrollWish = wish.kind === 'rename' ? { toFocus: true as const } : { top: 0 }
      choose(choice => ({ naming: { ...wish, choice }, scrollWish }))
    },
    /** `give` ends when the entry shows under its name. */
    whileNaming(naming: Naming, name: string, give: () => Promise<void>) {
      set(({ view }) => ({ view: { ...view, given: [...view.given, name] } }))
      return names.add(naming, name, give)
    },
    nextNameWith: names.beginningWith,
    chosenAhead: () => names.ahead(get(), stayingChoice(get())),
    /** Settles when the folder or a chosen row's name has come that is on its way. None if all is there. */
    arrivalOfChosen: () => travel.arrival() ?? names.ofChosen(get()),
    /**
     * Selects the new entries with which work has ended. The filter hides none of them then. `since` is what `choice` was
     * when the work began.
     */
    reveal(folder: string, names: readonly string[], since: number) {
      const [name] = names
      if (name === undefined || get().choice !== since) return
      // What is extracted from within an archive lies beside it.
      if (get().path !== folder) return void travel.go(folder, only(name))
      if (indexOf(get().rows, name) < 0) changeView({ filter: '' })
      const at = indexOf(get().rows, name)
      if (at >= 0) set({ ...only(name), selected: new Set(names), scrollWish: { toFocus: true } })
    },
    /** Shows the label at the pane's foot while the action runs. */
    async showingWork<T>(label: string, action: () => Promise<T>): Promise<T> {
      const mine = { label, since: performance.now() }
      set(({ work }) => ({ work: [...work, mine] }))
      try {
        return await whileWorkingOn(get().side, action)
      } finally {
        set(({ work }) => ({ work: work.filter(other => other !== mine) }))
      }
    },
    /** Asks the server which archive tools it has. The answer can differ for root. */
    askForTools() {
      const mine = ++toolsTurn
      const take = (tools: Tools) => mine === toolsTurn && set({ tools })
      get()
        .side.archiveTools?.()
        .then(take, () => take('unknown'))
    },
    close() {
      goElsewhere() // nothing more is sent there
      reader.drop()
      choose({ path: '' })
      clearTimeout(gatherer)
      for (const release of subscriptions) release()
    },
  }
}
