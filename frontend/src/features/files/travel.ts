// Brings a pane from folder to folder, and knows the way back, where each folder comes up as it was left.
import { holdKeys } from '@/bridge'

import { liesIn, nameOf, parentOf } from '../sftp/paths'
import type { BrowserState, History, Place } from './browser-state'
import type { Listing } from './reading'
import { only, type Selection } from './rows'

/** What travelling needs of the browser. */
interface BrowserAccess {
  get: () => BrowserState
  set: (change: Partial<BrowserState>) => void
  read: (place: Place, show: (listing: Listing) => void) => Promise<void>
  enter: (listing: Listing, place: Place, history: History) => void
  goElsewhere: () => void
}

export function travelling({ get, set, read, enter, goElsewhere }: BrowserAccess) {
  /** The list's scroll position. The list writes it as it scrolls, and nothing is drawn from it. */
  const scroll = { top: 0 }
  let way: Promise<unknown> | undefined

  function here(): Place {
    const { path, archive, selected, focused, anchor } = get()
    return { path, archive, scrollTop: scroll.top, selection: { selected, focused, anchor } }
  }

  function arrive(place: Place, historyAt: (path: string) => History) {
    set({ wanted: place.path, naming: undefined })
    return read(place, listing => enter(listing, place, historyAt(listing.path)))
  }

  /** What is typed next is meant for the folder to which somebody sets off. */
  function setOff<T>(arriving: Promise<T>): Promise<T> {
    goElsewhere()
    way = arriving
    return get().path ? holdKeys(arriving) : arriving
  }

  /** Settles when the folder that is on its way shows. None if all is there. */
  const arrival = () => (get().path && get().wanted !== undefined ? way : undefined)

  function go(path: string, selection?: Selection) {
    const { archive } = get()
    return setOff(goTo({ path, selection, archive: archive && liesIn(path, archive) ? archive : undefined }))
  }

  const goTo = (place: Place) =>
    arrive(place, arrived => {
      const { path, failure, back, forward } = get()
      if (arrived === path) return { back, forward }
      return { back: path && !failure ? [...back, here()] : back, forward: [] }
    })

  function step(from: keyof History, to: keyof History) {
    const place = get()[from].at(-1)
    if (!place) return
    void setOff(
      arrive(place, () => {
        const history = { back: get().back, forward: get().forward }
        history[from] = history[from].slice(0, -1)
        if (!get().failure) history[to] = [...history[to], here()]
        return history
      }),
    )
  }

  return {
    scroll,
    go,
    /** Goes where the path leads, if that is a place to go to, and tells whether it is. */
    follow(path: string, lead: Promise<Place | undefined>): Promise<boolean> {
      const find = async () => {
        try {
          const place = await lead
          if (place && get().wanted === path) await goTo(place)
          return place !== undefined
        } finally {
          if (get().wanted === path) set({ wanted: undefined })
        }
      }
      set({ wanted: path })
      return setOff(find())
    },
    arrival,
    goBack: () => step('back', 'forward'),
    goForward: () => step('forward', 'back'),
    goUp() {
      const from = get().wanted ?? get().path
      if (from && parentOf(from) !== from) void go(parentOf(from), only(nameOf(from)))
    },
  }
}
