/**
 * Marks the element of a page that gets the focus when nothing else has it. Of several in sight the last one counts;
 * one inside of another never does.
 */
export const focusHome = { 'data-focus-home': true }

const openDialogs = () => [
  ...document.querySelectorAll<HTMLElement>('[role=dialog][data-open], [role=alertdialog][data-open]'),
]

export const isDialogOpen = () => openDialogs().length > 0

/**
 * For a shortcut or a press that does nothing since a dialog is open. A question that has come while somebody typed leaves
 * them the keyboard, but what they type now is meant for where they wanted to go, and must not run where they were. False
 * when nothing behind the dialog had the keyboard.
 */
export function dropKeysBehindDialog(): boolean {
  const focused = document.activeElement as HTMLElement | null
  const isBehind = Boolean(focused?.closest('main'))
  if (isBehind) focused!.blur()
  return isBehind
}

/** Whether a menu has the keyboard. It would close at once if something else took that. */
export const isInMenu = () => Boolean(document.activeElement?.closest('[role=menu]'))

export function focusPage() {
  if (isDialogOpen()) return
  const homes = [...document.querySelectorAll<HTMLElement>('[data-focus-home]')]
  const isOutermost = (home: HTMLElement) => !home.parentElement?.closest('[data-focus-home]')
  homes.findLast(home => home.offsetParent !== null && isOutermost(home))?.focus()
}

let isPageNext = false

/** For a dialog that has changed what the page shows: the focus goes there, not back to the button that opened it. */
export function focusPageNext() {
  isPageNext = isDialogOpen()
  focusPage()
}

export const isFocusLost = () => [null, document.body].includes(document.activeElement as HTMLElement)

/** What has the focus now; for an item of a menu, which is gone in a moment, the button of that menu. */
export function focusOwner(): HTMLElement | null {
  const menu = document.activeElement?.closest('[role=menu]')
  if (menu) return document.getElementById(menu.getAttribute('aria-labelledby') ?? '')
  return document.activeElement as HTMLElement | null
}

/** Gives the focus back to `owner` once a dialog or menu has closed, unless something else has it already. */
export function returnFocus(owner: HTMLElement | null) {
  if (isPageNext && isFocusLost()) focusPage()
  isPageNext &&= isDialogOpen()
  if (isFocusLost()) owner?.focus()
  // The owner may have gone: then an open dialog gets the focus, and without one the page.
  if (isFocusLost()) openDialogs().at(-1)?.focus()
  if (isFocusLost()) focusPage()
}

/**
 * For buttons around a page: a click on one leaves the focus where it was, and a dialog that the button opens gives the
 * focus back there.
 */
export const keepsFocus = { onMouseDown: (event: { preventDefault: () => void }) => event.preventDefault() }
