import { keysOf } from '@/features/settings/shortcuts'
import { setText, textOf, type FieldText, type TextField } from '@/ui/edit-target'
import { showsSecret } from '@/ui/secrets'

interface History {
  past: FieldText[]
  future: FieldText[]
  /** The kind of the last change: typing on belongs to the same step. */
  kind?: string | undefined
  /** How the last change left the field. */
  left?: FieldText
}

const mostSteps = 200

const fieldOf = ({ target }: Event): TextField | undefined =>
  (target instanceof HTMLInputElement || target instanceof HTMLTextAreaElement) && !target.closest('.xterm')
    ? target
    : undefined

/**
 * Undo and redo in text fields. WebKitGTK has no keys for them, and its own history is one for the whole page: with it,
 * a person in one field would take back what they have typed into another.
 */
export function undoInFields() {
  const histories = new WeakMap<TextField, History>()
  let before: { field: TextField; text: FieldText } | undefined

  /** A secret that the page has cleared or replaced since the last change doesn't come back. */
  const historyOf = (field: TextField, { value }: FieldText) => {
    const history = histories.get(field)
    return showsSecret(field) && history?.left?.value !== value ? undefined : history
  }
  const notePlace = (event: Event) => {
    const field = fieldOf(event)
    before = field && { field, text: textOf(field) }
  }
  const noteChange = (event: Event) => {
    const field = fieldOf(event)
    if (!field || before?.field !== field) return
    const history = historyOf(field, before.text) ?? { past: [], future: [] }
    histories.set(field, history)
    const { inputType, data } = event as InputEvent
    if (!goesOn(history, before.text, inputType, data))
      history.past = [...history.past.slice(1 - mostSteps), before.text]
    Object.assign(history, { future: [], kind: inputType, left: textOf(field) })
    before = undefined
  }
  const undo = (event: KeyboardEvent) => {
    const field = fieldOf(event)
    const history = field && historyOf(field, textOf(field))
    if (!history || field.readOnly || field.closest('[data-own-undo]')) return
    const keys = keysOf(event)
    const isUndo = keys === 'Ctrl+Z'
    if (!isUndo && keys !== 'Ctrl+Shift+Z' && keys !== 'Ctrl+Y') return
    event.preventDefault()
    const [from, to] = isUndo ? [history.past, history.future] : [history.future, history.past]
    const text = from.pop()
    if (!text) return
    to.push(textOf(field))
    Object.assign(history, { kind: undefined, left: text })
    setText(field, text)
  }
  addEventListener('beforeinput', notePlace, { capture: true })
  // Only once the page has heard of the change: it may put another text there, such as one without the dots of a password.
  addEventListener('input', noteChange)
  addEventListener('keydown', undo, { capture: true })
}

/** Whether a change belongs to the last step: a word that is typed, or characters that are deleted, one by one. */
function goesOn({ kind, left }: History, now: FieldText, inputType: string, data: string | null) {
  if (/Composition/.test(inputType)) return kind !== undefined && /Composition/.test(kind)
  if (!/^(insertText|deleteContent)/.test(inputType) || kind !== inputType) return false
  const isNewWord = /\S/.test(data ?? '') && /\s/.test(now.value.charAt(now.start - 1))
  return !isNewWord && left?.value === now.value && left.start === now.start && left.end === now.end
}
