import { ClipboardPaste, Copy, Scissors, TextSelect } from 'lucide-react'
import { useEffect, useRef, useState, type ReactNode } from 'react'
import { flushSync } from 'react-dom'

import { callCommand, usePlatform } from '@/bridge'

import { findEditTarget, type EditTarget } from './edit-target'
import { isFocusLost } from './focus'
import { ContextMenu, type MenuEntries } from './menu'
import { reportFailure } from './notices'
import { copySecret, showsSecret } from './secrets'

async function copy(target: EditTarget, command: 'copy' | 'cut' = 'copy') {
  const text = target.selectedText()
  if (text === undefined) {
    target.element.focus()
    document.execCommand(command)
    return
  }
  if (!text) return
  if (!showsSecret(target.element)) await callCommand('plugin:clipboard-manager|write_text', { text })
  else if (!(await copySecret(text))) return
  if (command === 'cut') target.replaceSelection('')
}

async function paste(target: EditTarget) {
  const text = await callCommand('plugin:clipboard-manager|read_text')
  if (text) target.replaceSelection(text)
}

function entriesFor(target: EditTarget): MenuEntries {
  const isOpen = !target.isConcealed() && target.hasSelection()
  const isFixed = target.isReadOnly()
  const act = (action: (target: EditTarget) => Promise<void> | void) => async () => {
    try {
      await action(target)
    } catch (failure) {
      console.warn('[EditMenu] Clipboard action failed:', failure)
      reportFailure('Could not use the clipboard')(failure)
    }
  }
  const modifier = usePlatform.getState().isMacOS ? 'Cmd' : 'Ctrl'
  return [
    {
      label: 'Cut',
      icon: Scissors,
      shortcut: `${modifier}+X`,
      disabled: !isOpen || isFixed,
      onSelect: act(target => copy(target, 'cut')),
    },
    {
      label: 'Copy',
      icon: Copy,
      shortcut: `${modifier}+C`,
      disabled: !isOpen,
      onSelect: act(target => copy(target)),
    },
    {
      label: 'Paste',
      icon: ClipboardPaste,
      shortcut: `${modifier}+V`,
      disabled: isFixed,
      onSelect: act(paste),
    },
    'line',
    {
      label: 'Select all',
      icon: TextSelect,
      shortcut: `${modifier}+A`,
      disabled: !target.hasContent(),
      onSelect: act(target => target.selectAll()),
    },
  ]
}

interface OpenMenu {
  target: EditTarget
  entries: MenuEntries
}

let open: OpenMenu | undefined

/** Whether the edit menu is open for this field. The menu has the focus then, but the person hasn't left the field. */
export const hasEditMenu = (field: HTMLElement) => field === open?.target.element

/** Gives the field its focus back. If somebody has clicked elsewhere meanwhile, it is told that it was left. */
function returnFocusTo({ element }: EditTarget) {
  if (isFocusLost()) element.focus()
  else if (!element.contains(document.activeElement))
    element.dispatchEvent(new FocusEvent('focusout', { bubbles: true }))
}

let openAt: (event: MouseEvent) => void = () => {}

/** The menu of every text field. The web view's own never opens. */
export function EditMenu() {
  const anchor = useRef<HTMLSpanElement>(null)
  const openings = useRef(0)
  // Each opening makes the entries anew: a text editor's target is always the same object, while its selection changes.
  const [menu, setMenu] = useState<OpenMenu>()

  useEffect(() => {
    openAt = event => {
      if (event.defaultPrevented || !anchor.current || event.target === anchor.current) return
      const target = findEditTarget(event.target)
      if (!target) return
      event.preventDefault()
      const last = open
      open = { target, entries: entriesFor(target) }
      ++openings.current
      flushSync(() => setMenu(open))
      if (last && !hasEditMenu(last.target.element)) returnFocusTo(last.target)
      const { clientX, clientY, screenX, screenY } = event
      const place = { clientX, clientY, screenX, screenY, button: 2, bubbles: true, cancelable: true }
      anchor.current.dispatchEvent(new MouseEvent('contextmenu', place))
    }
    const hear = (event: MouseEvent) => openAt(event)
    document.addEventListener('contextmenu', hear)
    return () => document.removeEventListener('contextmenu', hear)
  }, [])

  return (
    <ContextMenu
      // Each opening has a menu of its own: the last one may still be closing.
      key={openings.current}
      entries={menu?.entries ?? []}
      onClosed={() => {
        if (!menu || menu !== open) return
        open = undefined
        returnFocusTo(menu.target)
      }}
    >
      <span ref={anchor} data-edit-menu="off" className="pointer-events-none fixed top-0 left-0 size-0" />
    </ContextMenu>
  )
}

/** For fields inside of something that keeps the right button for itself, as a terminal does. */
export function EditMenuRegion({ children }: { children: ReactNode }) {
  return (
    <div
      className="contents"
      onContextMenu={event => {
        event.stopPropagation()
        openAt(event.nativeEvent)
      }}
    >
      {children}
    </div>
  )
}
