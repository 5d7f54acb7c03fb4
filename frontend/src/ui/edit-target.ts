/** What the edit menu acts on. */
export interface EditTarget {
  /** Gets the focus back when the menu closes. */
  element: HTMLElement
  hasSelection: () => boolean
  hasContent: () => boolean
  isReadOnly: () => boolean
  /** The field shows dots in place of its text, which can't be copied then. */
  isConcealed: () => boolean
  /** Undefined for a field that doesn't tell its selection: the web view's own command copies from it. */
  selectedText: () => string | undefined
  replaceSelection: (text: string) => void
  selectAll: () => void
}

const registered = new WeakMap<Element, EditTarget>()

/** For editors that keep a selection of their own. The returned function takes the registration back. */
export function registerEditTarget(element: Element, target: EditTarget): () => void {
  registered.set(element, target)
  return () => {
    if (registered.get(element) === target) registered.delete(element)
  }
}

const typesWithSelection = ['text', 'search', 'url', 'tel', 'password']
const textTypes = [...typesWithSelection, 'email', 'number']

export function findEditTarget(element: EventTarget | null): EditTarget | undefined {
  if (!(element instanceof Element)) return
  const isSwitchedOff = element.closest('[data-edit-menu="off"], .xterm') !== null
  if (
    element instanceof HTMLTextAreaElement ||
    (element instanceof HTMLInputElement && textTypes.includes(element.type))
  )
    return isSwitchedOff || element.disabled ? undefined : inputTarget(element)

  for (let owner: Element | null = element; owner; owner = owner.parentElement) {
    const target = registered.get(owner)
    if (target) return target
  }
  if (isSwitchedOff) return
  let area: HTMLElement | undefined
  for (let owner: Element | null = element; isEditable(owner); owner = owner.parentElement) area = owner
  return area && areaTarget(area)
}

const isEditable = (element: Element | null): element is HTMLElement =>
  element instanceof HTMLElement && element.isContentEditable

/** Inserts the text as if it had been typed, so that the field can undo it. */
const type = (text: string) =>
  text ? document.execCommand('insertText', false, text) : document.execCommand('delete')

function announceInput(element: HTMLElement) {
  element.dispatchEvent(new InputEvent('input', { bubbles: true }))
}

export type TextField = HTMLInputElement | HTMLTextAreaElement

/** The text of a field, and the part of it that is selected. */
export interface FieldText {
  value: string
  start: number
  end: number
}

const tellsSelection = (field: TextField) =>
  field instanceof HTMLTextAreaElement || typesWithSelection.includes(field.type)

export const textOf = (field: TextField): FieldText => ({
  value: field.value,
  start: field.selectionStart ?? 0,
  end: field.selectionEnd ?? 0,
})

/** Gives the field this text as if somebody had typed it. */
export function setText(field: TextField, { value, start, end }: FieldText) {
  // The prototype's setter goes around React's own: else React would ignore the input event below.
  Object.getOwnPropertyDescriptor(Object.getPrototypeOf(field), 'value')!.set!.call(field, value)
  if (tellsSelection(field)) field.setSelectionRange(start, end)
  announceInput(field)
}

function inputTarget(element: TextField): EditTarget {
  const hasRange = tellsSelection(element)
  const { value, start, end } = textOf(element)

  const insert = (text: string) => {
    const [from, to] = hasRange ? [start, end] : [element.value.length, element.value.length]
    const caret = from + text.length
    const whole = element.value.slice(0, from) + text + element.value.slice(to)
    setText(element, { value: whole, start: caret, end: caret })
  }

  return {
    element,
    hasSelection: () => (hasRange ? start !== end : value !== ''),
    hasContent: () => element.value !== '',
    isReadOnly: () => element.readOnly || element.disabled,
    isConcealed: () => element.type === 'password',
    selectedText: () => (hasRange ? value.slice(start, end) : undefined),
    replaceSelection(text) {
      element.focus()
      if (hasRange && element.value === value) element.setSelectionRange(start, end)
      if (!type(text)) insert(text)
    },
    selectAll() {
      element.focus()
      element.select()
    },
  }
}

function areaTarget(element: HTMLElement): EditTarget {
  const selection = () => {
    const selection = getSelection()
    return selection && element.contains(selection.anchorNode) ? selection : undefined
  }
  return {
    element,
    hasSelection: () => selection()?.isCollapsed === false,
    hasContent: () => element.textContent !== '',
    isReadOnly: () => false,
    isConcealed: () => false,
    selectedText: () => selection()?.toString() ?? '',
    replaceSelection(text) {
      element.focus()
      if (type(text)) return
      const range = selection()?.getRangeAt(0)
      if (!range) return
      range.deleteContents()
      range.insertNode(document.createTextNode(text))
      range.collapse(false)
      announceInput(element)
    },
    selectAll() {
      element.focus()
      getSelection()?.selectAllChildren(element)
    },
  }
}
