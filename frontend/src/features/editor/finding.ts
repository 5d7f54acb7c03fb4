import { Compartment, type EditorSelection, type EditorState, type Text } from '@codemirror/state'
import { EditorView } from '@codemirror/view'

import { matchMarks, setMarks } from './match-marks'
import type { Pattern } from './pattern'
import { SearchedText, type Arguments, type Answer, type Step } from './searched-text'
import { isSame, type Place } from './steps'

const slot = new Compartment()

/** The place in an editor's extensions for what is searched for. */
export const finding = slot.of([])

/** What the find bar shows of a search. */
export interface FindStatus {
  /** Nothing when it takes too long and was given up. */
  onCount: (count: number | undefined) => void
  /** Whether it takes long enough to be noticed. */
  onWait: (isWaiting: boolean) => void
}

/** The search stops counting beyond this number. */
export const mostCounted = 1000

const selected = ({ selection: { main } }: EditorState): Place => ({ from: main.from, to: main.to })

/**
 * Finds and replaces in the text of one editor. A search can take a while, so each step begins when the last one has ended,
 * with the text and the selection of that moment.
 */
export class Finder {
  private pattern: Pattern | undefined
  /** What was searched for last, also once the find bar has closed. */
  last: Pattern | undefined
  private status: FindStatus | undefined
  private readonly searched = new SearchedText()
  private turns: Promise<unknown> = Promise.resolve()
  private isRefreshing = false
  private counted: Text | undefined
  /** The selection, if the search has made it. */
  private found: EditorSelection | undefined

  constructor(private readonly view: EditorView) {}

  /** Marks and counts the matches and selects the first one, until it is called without a pattern. */
  lookFor(pattern?: Pattern, status?: FindStatus): Promise<void> {
    this.pattern = pattern
    this.last = pattern ?? this.last
    this.status = status
    this.counted = undefined
    this.found = undefined
    this.view.dispatch({ effects: slot.reconfigure(pattern ? [matchMarks, this.following] : []) })
    return this.inTurn(async () => {
      if (!this.pattern) this.searched.end()
      if (!pattern) return
      await this.refresh(pattern)
      // A longer word may still match where the shorter one did, so the search begins at the start of that match.
      if (pattern === this.pattern) await this.select(at => this.ask(pattern, 'next', at.from, at))
    })
  }

  next(pattern = this.pattern): Promise<void> {
    return this.goTo(at => this.ask(pattern, 'next', at.to, at))
  }

  previous(pattern = this.pattern): Promise<void> {
    return this.goTo(at => this.ask(pattern, 'previous', at))
  }

  private goTo(find: (selected: Place) => Promise<Place | null | undefined>) {
    return this.inTurn(async () => {
      await this.select(find)
      if (!this.pattern) this.searched.end()
    })
  }

  /** Whether the selected text is a match. */
  hasSelectedMatch(): boolean {
    const { state } = this.view
    const seen = state.field(matchMarks, false) ?? []
    return state.selection === this.found || seen.some(place => isSame(place, state.selection.main))
  }

  /** Replaces the selected match and goes to the next. False if no match was selected. */
  replaceNext(template: string): Promise<boolean> {
    const { pattern, view } = this
    return this.inTurn(async () => {
      const { state } = view
      const { from, to } = selected(state)
      const replacement = await this.ask(pattern, 'replacement', template, { from, to })
      const isReplaced = typeof replacement === 'string' && this.isAsIn(state)
      if (isReplaced) {
        const insert = state.toText(replacement)
        const selection = { anchor: from + insert.length }
        view.dispatch({ changes: { from, to, insert }, selection, userEvent: 'input.replace' })
      }
      await this.select(at => this.ask(pattern, 'next', at.to, at))
      return isReplaced
    })
  }

  /** Replaces every match in one step, which one undo takes back. Gives their number. */
  replaceAll(template: string): Promise<number> {
    const { pattern, view } = this
    return this.inTurn(async () => {
      for (;;) {
        const { state, viewport } = view
        const seen = { from: viewport.from, to: viewport.to }
        const found = await this.ask(pattern, 'replacements', template, seen, state.selection.main.head)
        if (!found) return 0
        if (view.state.doc !== state.doc) continue // somebody has written meanwhile
        view.dispatch({ changes: found.changes, userEvent: 'input.replace.all' })
        this.counted = view.state.doc // or the count of what is left would take the place of this one
        return found.count
      }
    })
  }

  private inTurn<T>(step: () => Promise<T>): Promise<T> {
    const turn = this.turns.then(step)
    this.turns = turn.catch(() => {})
    return turn
  }

  private readonly following = EditorView.updateListener.of(update => {
    if (update.docChanged) this.searched.follow(update)
    if (this.isRefreshing || !(update.docChanged || update.viewportChanged)) return
    this.isRefreshing = true
    void this.inTurn(async () => {
      this.isRefreshing = false
      if (this.pattern) await this.refresh(this.pattern)
    })
  })

  private async refresh(pattern: Pattern) {
    const { view } = this
    const { doc } = view.state
    if (doc !== this.counted && pattern === this.pattern) {
      const count = await this.ask(pattern, 'count', mostCounted + 1)
      if (count === undefined || pattern !== this.pattern) return
      this.counted = doc
      this.status?.onCount(count)
    }
    if (pattern !== this.pattern) return
    const parts = view.visibleRanges.map(({ from, to }) => ({ from, to }))
    const places = await this.ask(pattern, 'within', parts)
    if (places && pattern === this.pattern && doc === view.state.doc)
      view.dispatch({ effects: setMarks.of(places) })
  }

  private async select(find: (selected: Place) => Promise<Place | null | undefined>) {
    const { view } = this
    const { state } = view
    const match = await find(selected(state))
    // Whoever has gone on to write is not taken away from there.
    if (!match || !this.isAsIn(state)) return
    const selection = { anchor: match.from, head: match.to }
    view.dispatch({ selection, scrollIntoView: true, userEvent: 'select.search' })
    this.found = view.state.selection
  }

  private isAsIn({ doc, selection }: EditorState): boolean {
    const { state } = this.view
    return state.doc === doc && state.selection === selection
  }

  /** Gives nothing when the search takes too long. It is given up then. */
  private async ask<S extends Step>(
    pattern: Pattern | undefined,
    step: S,
    ...args: Arguments<S>
  ): Promise<Answer<S> | undefined> {
    if (!pattern) return undefined
    const { status } = this
    const timer = setTimeout(() => status?.onWait(true), 200)
    const answer = await this.searched.ask(pattern, this.view.state.doc, step, args)
    clearTimeout(timer)
    status?.onWait(false)
    if (answer === undefined && pattern === this.last) this.last = undefined
    if (answer === undefined && pattern === this.pattern) {
      void this.lookFor()
      status?.onCount(undefined)
    }
    return answer
  }
}
