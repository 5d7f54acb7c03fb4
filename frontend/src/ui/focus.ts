/** Marks where the keys of a page go while nothing else has asked for them. The last one in sight counts, and speaks for those in it. */
export const focusHome = { 'data-focus-home': true }

const openDialogs = () => [
  ...document.querySelectorAll<HTMLElement>('[role=dialog][data-open], [role=alertdialog][data-open]'),
]

export const isDialogOpen = () => openDialogs().length > 0

export function focusPage() {
  if (isDialogOpen()) return
  const homes = [...document.querySelectorAll<HTMLElement>('[data-focus-home]')]
  const isOutermost = (home: HTMLElement) => !home.parentElement?.closest('[data-focus-home]')
  homes.findLast(home => home.offsetParent !== null && isOutermost(home))?.focus()
}

export const isFocusLost = () => [null, document.body].includes(document.activeElement as HTMLElement)

/** What has the focus now; for an item of a menu, which is gone in a moment, the button of that menu. */
export function focusOwner(): HTMLElement | null {
  const menu = document.activeElement?.closest('[role=menu]')
  if (menu) return document.getElementById(menu.getAttribute('aria-labelledby') ?? '')
  return document.activeElement as HTMLElement | null
}

/** After something on top has closed, unless what it did has given the focus a place already. */
export function returnFocus(owner: HTMLElement | null) {
  if (isFocusLost()) owner?.focus()
  // What opened it may have gone: then its own dialog, if any, keeps the keyboard.
  if (isFocusLost()) openDialogs().at(-1)?.focus()
  if (isFocusLost()) focusPage()
}

/** For buttons around a page: a click on one leaves the keyboard where it was, and so does what it opens once it closes. */
export const keepsFocus = { onMouseDown: (event: { preventDefault: () => void }) => event.preventDefault() }
