import type { Text } from '@codemirror/state'

import type { Match } from './pattern'

export interface Place {
  from: number
  to: number
}

export interface Search {
  text: Text
  /** The matches that begin between these places, in their order. */
  matches: (from?: number, to?: number) => Iterable<Match>
}

export const isSame = (a: Place, b: Place) => a.from === b.from && a.to === b.to

const placeOf = ({ from, to }: Match): Place => ({ from, to })

/** What the find bar asks of a search. Question and answer can go to another thread and back. */
export const steps = {
  /** Stops counting at `most`. */
  count({ matches }: Search, most: number): number {
    let count = 0
    for (const _ of matches()) if (++count === most) break
    return count
  },

  /** The matches to mark in these parts of the text. */
  within({ text, matches }: Search, parts: readonly Place[]): Place[] {
    const found: Place[] = []
    let end = 0
    for (const { from, to } of parts) {
      const start = Math.max(text.lineAt(from).from, from - leadIn, end)
      for (const match of matches(start, to)) {
        if (match.from === match.to) continue
        found.push(placeOf(match))
        end = match.to
      }
    }
    return found
  },

  /** The first match that begins there or later. After the last match comes the first of the text. */
  next({ matches }: Search, place: number, selected: Place): Place | null {
    const first = (from: number) => {
      // An empty match, like that of "^", would be found again and again.
      for (const match of matches(from))
        if (match.from !== match.to || !isSame(match, selected)) return placeOf(match)
      return null
    }
    return first(place) ?? first(0)
  },

  previous({ matches }: Search, selected: Place): Place | null {
    let before: Match | undefined
    let last: Match | undefined
    for (const match of matches()) {
      if (match.to <= selected.from && !isSame(match, selected)) before = match
      else if (before) break
      last = match
    }
    const found = before ?? last
    return found ? placeOf(found) : null
  },

  /** What takes the place of the selected text, if that is a match. */
  replacement({ matches }: Search, template: string, selected: Place): string | null {
    for (const match of matches(selected.from))
      return isSame(match, selected) ? match.replacement(template) : null
    return null
  },

  /** What replaces each match. What is seen and where the cursor is tell which changes have to be single ones. */
  replacements({ text, matches }: Search, template: string, seen: Place, cursor: number) {
    const isNearby = (place: number) =>
      (place >= seen.from && place <= seen.to) || Math.abs(place - cursor) < joined
    const changes: { from: number; to: number; insert: string }[] = []
    let count = 0
    for (const { from, to, replacement } of matches()) {
      ++count
      const last = changes.at(-1)
      if (last && to - last.from < joined && !isNearby(last.from) && !isNearby(to)) {
        last.insert += text.sliceString(last.to, from) + replacement(template)
        last.to = to
      } else changes.push({ from, to, insert: replacement(template) })
    }
    return { count, changes }
  },
}

/** One line can be the whole file, so the search for marks begins at most this far before what is seen. */
const leadIn = 2000

/**
 * The editor needs seconds for many thousand changes, so those out of sight are joined to larger ones, up to this length.
 * Each one by itself keeps the cursor and the view at their places.
 */
const joined = 5000
