// What the find bar does with the text of an editor.
import { Compartment, Facet, RangeSetBuilder } from '@codemirror/state'
import { Decoration, EditorView, ViewPlugin, type DecorationSet } from '@codemirror/view'

import type { Match, Pattern } from './pattern'

const wanted = Facet.define<Pattern, Pattern | undefined>({ combine: ([pattern]) => pattern })
const slot = new Compartment()

/** The place in an editor's extensions for what is searched for. */
export const finding = slot.of([])

/** Marks the matches, which are what the functions below go to, until it is called without a pattern. */
export const setPattern = (view: EditorView, pattern?: Pattern, onEdited = () => {}) =>
  view.dispatch({
    effects: slot.reconfigure(
      pattern
        ? [
            wanted.of(pattern),
            marks,
            EditorView.updateListener.of(({ docChanged }) => docChanged && onEdited()),
          ]
        : [],
    ),
  })

const matchesFrom = ({ state }: EditorView, from: number, to?: number): Iterable<Match> =>
  state.facet(wanted)?.matches(state.doc, from, to) ?? []

const isSelected = ({ state }: EditorView, { from, to }: Match) =>
  from === state.selection.main.from && to === state.selection.main.to

const plainMark = Decoration.mark({ class: 'cm-searchMatch' })
const selectedMark = Decoration.mark({ class: 'cm-searchMatch cm-searchMatch-selected' })

/** One line can be the whole file, so the search for marks begins at most this far before what is seen. */
const leadIn = 2000

function marksIn(view: EditorView): DecorationSet {
  const marks = new RangeSetBuilder<Decoration>()
  let end = 0
  for (const { from, to } of view.visibleRanges) {
    const start = Math.max(view.state.doc.lineAt(from).from, from - leadIn, end)
    for (const match of matchesFrom(view, start, to)) {
      if (match.from === match.to) continue
      marks.add(match.from, match.to, isSelected(view, match) ? selectedMark : plainMark)
      end = match.to
    }
  }
  return marks.finish()
}

const marks = ViewPlugin.define(
  view => ({
    marks: marksIn(view),
    update(update) {
      const { docChanged, selectionSet, viewportChanged, startState, state } = update
      const isNew = startState.facet(wanted) !== state.facet(wanted)
      if (docChanged || selectionSet || viewportChanged || isNew) this.marks = marksIn(update.view)
    },
  }),
  { decorations: plugin => plugin.marks },
)

function select(view: EditorView, match: Match | undefined) {
  if (!match) return
  const selection = { anchor: match.from, head: match.to }
  view.dispatch({ selection, scrollIntoView: true, userEvent: 'select.search' })
}

/** Selects the first match that begins there or later. After the last match comes the first of the text. */
export function findNext(view: EditorView, place = view.state.selection.main.to) {
  const first = (from: number) => {
    // An empty match, like that of "^", would be found again and again.
    for (const match of matchesFrom(view, from))
      if (match.from !== match.to || !isSelected(view, match)) return match
    return undefined
  }
  select(view, first(place) ?? first(0))
}

export function findPrevious(view: EditorView) {
  let before: Match | undefined
  let last: Match | undefined
  for (const match of matchesFrom(view, 0)) {
    if (match.to <= view.state.selection.main.from && !isSelected(view, match)) before = match
    else if (before) break
    last = match
  }
  select(view, before ?? last)
}

/** The match that is selected, if one is. */
export function selectedMatch(view: EditorView): Match | undefined {
  const [match] = matchesFrom(view, view.state.selection.main.from)
  return match && isSelected(view, match) ? match : undefined
}

/** Replaces the selected match and goes to the next. False if no match was selected. */
export function replaceNext(view: EditorView): boolean {
  const match = selectedMatch(view)
  if (match) {
    const { from, to } = match
    const insert = view.state.toText(match.replacement())
    const selection = { anchor: from + insert.length }
    view.dispatch({ changes: { from, to, insert }, selection, userEvent: 'input.replace' })
  }
  findNext(view)
  return match !== undefined
}

/** Replaces every match in one step, which one undo takes back. Gives their number. */
export function replaceAll(view: EditorView): number {
  const { doc, selection } = view.state
  const { from: top, to: bottom } = view.viewport
  const isNearby = (place: number) =>
    (place >= top && place <= bottom) || Math.abs(place - selection.main.head) < joined
  const changes: { from: number; to: number; insert: string }[] = []
  let count = 0
  for (const { from, to, replacement } of matchesFrom(view, 0)) {
    ++count
    const last = changes.at(-1)
    if (last && to - last.from < joined && !isNearby(last.from) && !isNearby(to)) {
      last.insert += doc.sliceString(last.to, from) + replacement()
      last.to = to
    } else changes.push({ from, to, insert: replacement() })
  }
  view.dispatch({ changes, userEvent: 'input.replace.all' })
  return count
}

/**
 * The editor needs seconds for many thousand changes, so those out of sight are joined to larger ones, up to this length.
 * Each one by itself keeps the cursor and the view at their places.
 */
const joined = 5000
