// What a file pane shows and remembers, and what that is at first.
import { useSettingsStore } from '../settings/settings-store'
import type { Tools } from './archive-names'
import type { Naming } from './coming-names'
import type { Selection, View } from './rows'
import type { Entry, Side } from './side'

/** A folder as it was left. */
export interface Place {
  path: string
  archive?: string
  scrollTop?: number
  selection?: Selection
}

export interface History {
  back: Place[]
  forward: Place[]
}

/** Something that takes its time and can't be stopped. */
export interface Work {
  label: string
  since: number
}

export interface BrowserState extends Selection, History {
  side: Side
  /** Empty until the first folder has answered. */
  path: string
  /** The archive that the path lies in. Nothing can be changed there. */
  archive: string | undefined
  /** What was asked for, until its listing comes or it turns out to be no folder. */
  wanted: string | undefined
  failure: string | undefined
  entries: readonly Entry[]
  view: View
  rows: readonly Entry[]
  /** Counts how often somebody has chosen a row, filtered, begun to name an entry or come to another folder. */
  choice: number
  /** The name that is being typed. */
  naming: Naming | undefined
  /** Paths of entries that are being deleted or moved away. */
  leaving: ReadonlySet<string>
  work: readonly Work[]
  tools: Tools
  /** While the session becomes root, or stops being root. */
  switching: 'elevate' | 'drop' | undefined
  /** A new object each time that the list is to scroll, to a position or to the focused row. */
  scrollWish: { top: number } | { toFocus: true }
}

export const nothingSelected: Selection = { selected: new Set(), focused: undefined, anchor: undefined }

export const stateAtFirst = (side: Side): BrowserState => ({
  ...nothingSelected,
  side,
  path: '',
  archive: undefined,
  wanted: undefined,
  failure: undefined,
  entries: [],
  view: {
    column: 'name',
    isDescending: false,
    filter: '',
    showsHidden: useSettingsStore.getState().showHiddenFiles,
    given: [],
  },
  rows: [],
  choice: 0,
  back: [],
  forward: [],
  naming: undefined,
  leaving: new Set(),
  work: [],
  tools: undefined,
  switching: undefined,
  scrollWish: { top: 0 },
})
