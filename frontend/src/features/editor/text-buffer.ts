import {
  defaultKeymap,
  history,
  historyKeymap,
  indentLess,
  indentMore,
  invertedEffects,
  isolateHistory,
} from '@codemirror/commands'
import { bracketMatching, indentUnit } from '@codemirror/language'
import {
  Compartment,
  EditorState,
  StateEffect,
  StateField,
  Text,
  Transaction,
  type Extension,
  type TransactionSpec,
} from '@codemirror/state'
import {
  drawSelection,
  EditorView,
  highlightActiveLine,
  highlightActiveLineGutter,
  keymap,
  lineNumbers,
} from '@codemirror/view'

import type { Stamp } from '@/bridge/commands.gen'
import { registerEditTarget } from '@/ui/edit-target'

import { canHaveColours, loadGrammar } from './languages'
import { desktopSelection } from './desktop-selection'
import { editorTheme } from './editor-theme'
import { Finder, finding } from './finding'
import { withoutPiles } from './piles'
import { showSpecialCharacters } from './special-characters'
import { indentationOf, putTogether, takeApart, type TextForm } from './text-form'

/** A text as it stood at one moment. */
export interface Version {
  /** What the file gets. */
  content: string
  /** What the editor showed. */
  text: string
  /** Of the version of the file that it may replace without a question. */
  stamp: Stamp | null
}

/** All that another page needs to go on with a text, except for the undo history. */
export interface PackedText {
  /** The file as it was read or saved last. */
  content: string
  /** What the editor shows, where that is something else. */
  changed: string | undefined
  stamp: Stamp | null
  anchor: number
  head: number
}

const setOrigin = StateEffect.define<number>()

/** How many versions of the file have been loaded for the text. Undoing a load goes back to the one before. */
const origin = StateField.define<number>({
  create: () => 0,
  update(before, { effects }) {
    for (const effect of effects) if (effect.is(setOrigin)) return effect.value
    return before
  },
  provide: field =>
    invertedEffects.of(({ changes, effects, startState }) => {
      const isLoad = !changes.empty && effects.some(effect => effect.is(setOrigin))
      return isLoad ? [setOrigin.of(startState.field(field))] : []
    }),
})

/**
 * The text of one open file with its cursor and its history. It lives outside React, so it outlasts the time in
 * which another tab shows, and typing draws no component.
 */
export class TextBuffer {
  readonly view: EditorView
  /** It remembers the last search, also while another tab shows. */
  readonly finder: Finder
  form!: TextForm
  private saved = Text.empty
  /** Which version of the file a text of each origin may replace without a question. */
  private readonly stamps: (Stamp | null)[] = []
  /** Somebody has deleted the line end at the end of the file, and nothing with it: saving doesn't put it back. */
  private isEndCut = false
  private readonly language = new Compartment()
  /** What depends on the file's text, which another program can have changed when it is loaded again. */
  private readonly habits = new Compartment()
  private grammar: Extension = noColours
  private scrollPosition: StateEffect<unknown> | undefined

  constructor(
    readonly path: string,
    content: string,
    private readonly onDirty: (isDirty: boolean) => void,
  ) {
    this.view = new EditorView({ extensions: this.extensions() })
    this.finder = new Finder(this.view)
    this.show(content, Transaction.addToHistory.of(false))
    this.offerEditMenu()
    this.hearKeysAfterComposition()
    this.typeAtCursor()
    loadGrammar(path)
      .then(grammar => {
        if (!grammar) return
        this.grammar = grammar
        this.view.dispatch({ effects: this.language.reconfigure(this.colours(this.view.state.doc)) })
      })
      .catch(failure => console.error('[Editor] Could not load the language:', failure))
  }

  /** Replaces the text by that of the file. One undo brings back the text that was there, as an unsaved change. */
  load(content: string) {
    this.show(content, isolateHistory.of('full'))
  }

  private show(content: string, annotations: TransactionSpec['annotations']) {
    const { text, form } = takeApart(content)
    this.form = form
    this.saved = Text.of(text.split('\n'))
    this.scrollPosition = undefined
    this.view.dispatch({
      changes: difference(this.view.state.doc.toString(), text),
      effects: [
        setOrigin.of(this.view.state.field(origin) + 1),
        this.habits.reconfigure([
          form.lineEnding === 'mixed' ? EditorState.lineSeparator.of('\n') : [],
          indentUnit.of(/(^|\/)(GNUm|M|m)akefile$|\.mk$/.test(this.path) ? '\t' : indentationOf(text)),
        ]),
      ],
      annotations,
    })
    this.isEndCut = false
    this.onDirty(false)
  }

  /** Of the version of the file that the text comes from. */
  get stamp(): Stamp | null {
    return this.stamps[this.view.state.field(origin)] ?? null
  }

  /** Redoing a load brings back a newer text, which may replace this version too. */
  set stamp(stamp: Stamp | null) {
    const from = this.view.state.field(origin)
    this.stamps[from] = stamp
    this.stamps.fill(stamp, from)
  }

  /** The file has that version now. Without a stamp it has only a part of it, which any text may replace. */
  noteWritten(version: Version, stamp: Stamp | null) {
    // Somebody can have undone a load meanwhile: the text that shows knows nothing of what was written.
    if (this.stamp?.digest === version.stamp?.digest) this.stamp = stamp
    version.stamp = stamp
  }

  version(): Version {
    const text = this.view.state.doc.toString()
    const endsLastLine = this.form.endsLastLine && !this.isEndCut
    return { text, content: putTogether(text, { ...this.form, endsLastLine }), stamp: this.stamp }
  }

  /** The file as it was read or saved last. */
  savedContent(): string {
    return putTogether(this.saved.toString(), this.form)
  }

  pack(): PackedText {
    const { doc, selection } = this.view.state
    const { anchor, head } = selection.main
    const changed = doc.eq(this.saved) ? undefined : doc.toString()
    return { content: this.savedContent(), changed, stamp: this.stamp, anchor, head }
  }

  /** Puts back the unsaved changes, which can be undone, and the cursor, once the packed content is loaded. */
  unpack({ changed, stamp, anchor, head }: PackedText) {
    const { view } = this
    this.stamp = stamp
    if (changed !== undefined) view.dispatch({ changes: difference(view.state.doc.toString(), changed) })
    view.dispatch({ selection: { anchor, head }, effects: EditorView.scrollIntoView(head, { y: 'center' }) })
  }

  /** What was typed while that version was being written is still unsaved. */
  markSaved({ text, content }: Version) {
    this.saved = Text.of(text.split('\n'))
    if (content && !content.endsWith('\n')) this.form = { ...this.form, endsLastLine: false }
    this.onDirty(!this.view.state.doc.eq(this.saved))
  }

  /** Gives the function that takes the editor out again, which must run while the parent is still in the document. */
  showIn(parent: HTMLElement): () => void {
    parent.append(this.view.dom)
    if (this.scrollPosition) this.view.dispatch({ effects: this.scrollPosition })
    return () => {
      this.scrollPosition = this.view.scrollSnapshot()
      // WebKit tells no element that it has lost the focus when it is taken out. CodeMirror would go on believing that
      // the cursor of the page is where its own is, and later take over the place at which WebKit puts it.
      this.view.contentDOM.blur()
      this.view.dom.remove()
    }
  }

  private colours(text: Text): Extension {
    return canHaveColours(this.path, text) ? this.grammar : noColours
  }

  /** Asks again whether the text can have colours when much of it changes at once, as by a paste. */
  private readonly recolouring = EditorState.transactionExtender.of(({ startState, changes, newDoc }) => {
    let changed = 0
    changes.iterChangedRanges((from, to, newFrom, newTo) => (changed += to - from + newTo - newFrom))
    if (changed < muchAtOnce) return null // whoever types shouldn't have all lines measured with each key
    const colours = this.colours(newDoc)
    return colours === this.language.get(startState) ? null : { effects: this.language.reconfigure(colours) }
  })

  private extensions(): Extension {
    return [
      this.language.of(noColours),
      this.recolouring,
      this.habits.of([]),
      lineNumbers(),
      highlightActiveLine(),
      highlightActiveLineGutter(),
      showSpecialCharacters,
      withoutPiles,
      drawSelection(),
      desktopSelection,
      bracketMatching(),
      history(),
      origin,
      finding,
      keymap.of([
        { key: 'Tab', run: indent, shift: indentLess },
        // In a text without comments, this key would do what GTK makes of it: select everything.
        { key: 'Mod-/', preventDefault: true },
        ...defaultKeymap,
        ...historyKeymap,
      ]),
      editorTheme,
      EditorView.contentAttributes.of({ 'aria-label': 'Text of the file', 'data-pane-focus': '' }),
      EditorView.updateListener.of(({ docChanged, changes, startState, state }) => {
        if (!docChanged) return
        changes.iterChanges((from, to, _, __, inserted) => {
          if (to < startState.doc.length) return
          const isFileEnd =
            startState.sliceDoc(from) === '\n' && this.saved.sliceString(this.saved.length - 1) === '\n'
          this.isEndCut = inserted.length === 0 && (this.isEndCut || isFileEnd)
        })
        this.onDirty(!state.doc.eq(this.saved))
      }),
    ]
  }

  /**
   * Safari sends the key that ends a composition only after the composition, so CodeMirror ignores the next key there.
   * It also does so in WebKitGTK, which it takes for Safari, and Enter right after "ê" would be lost.
   */
  private hearKeysAfterComposition() {
    const view = this.view as unknown as { inputState: { compositionPendingKey: boolean } }
    this.view.dom.addEventListener('compositionend', () => (view.inputState.compositionPendingKey = false))
  }

  /**
   * Of a very long line only a part is in the page. When that becomes another part, WebKit types on at the old place,
   * though it mostly names the new one, so that CodeMirror takes the page's cursor for right and leaves it there.
   */
  private typeAtCursor() {
    const view = this.view as unknown as { docView: { forceSelection: boolean; updateSelection(): void } }
    const place = () => {
      if (this.view.composing) return
      view.docView.forceSelection = true
      view.docView.updateSelection()
    }
    this.view.contentDOM.addEventListener('keydown', place, { capture: true })
  }

  private offerEditMenu() {
    const { view } = this
    const selection = () => view.state.selection.main
    registerEditTarget(view.dom, {
      element: view.contentDOM,
      hasSelection: () => !selection().empty,
      hasContent: () => view.state.doc.length > 0,
      isReadOnly: () => false,
      isConcealed: () => false,
      selectedText: () => view.state.sliceDoc(selection().from, selection().to),
      replaceSelection(text) {
        view.dispatch(view.state.replaceSelection(text), { scrollIntoView: true, userEvent: 'input.paste' })
        view.focus()
      },
      selectAll() {
        view.dispatch({ selection: { anchor: 0, head: view.state.doc.length } })
        view.focus()
      },
    })
  }
}

const noColours: Extension = []

const muchAtOnce = 1000

/** What turns one text into another. It leaves out what both begin and end with, so the cursor stays where it is. */
function difference(before: string, after: string) {
  const shorter = Math.min(before.length, after.length)
  let from = 0
  while (from < shorter && before[from] === after[from]) ++from
  let to = before.length
  let end = after.length
  while (to > from && end > from && before[to - 1] === after[end - 1]) (--to, --end)
  return { from, to, insert: Text.of(after.slice(from, end).split('\n')) }
}

/**
 * Indents the selected lines. Without a selection it inserts one step of indentation at the cursor, as the columns of
 * files like /etc/hosts and /etc/fstab need it.
 */
function indent(view: EditorView): boolean {
  const { state } = view
  if (!state.selection.main.empty) return indentMore(view)
  view.dispatch(state.replaceSelection(state.facet(indentUnit)), { scrollIntoView: true, userEvent: 'input' })
  return true
}
