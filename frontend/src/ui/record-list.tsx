import { useVirtualizer } from '@tanstack/react-virtual'
import { Ellipsis, type LucideIcon } from 'lucide-react'
import {
  useEffect,
  useId,
  useRef,
  useState,
  type KeyboardEvent,
  type MouseEvent,
  type ReactNode,
} from 'react'

import { IconButton } from './button'
import { classes } from './classes'
import { showDragLabel } from './drag-label'
import { focusHome } from './focus'
import { ContextMenu, type MenuEntries } from './menu'
import { counted } from './words'

const rowHeight = 40

const optionLook = classes(
  'absolute inset-x-0 h-10 rounded-md hover:bg-accent/50 hover:text-accent-foreground',
  'aria-selected:bg-accent aria-selected:text-accent-foreground',
  // In light themes the fill of a selected row is hardly another colour than the page, so a bar marks the row too.
  'before:absolute before:inset-y-3 before:w-0.5 before:rounded-full aria-selected:before:bg-primary',
  '-outline-offset-2 group-focus-visible/list:data-active:outline-2 group-focus-visible/list:data-active:before:hidden',
)

/** One of the one or two things that are most often done with a row. */
export interface RowAction {
  label: string
  icon: LucideIcon
  onSelect: () => void
}

interface Props<T> {
  /** What a screen reader calls the list. */
  label: string
  items: readonly T[]
  keyOf: (item: T) => string
  render: (item: T) => ReactNode
  /** The item that the keys act on. */
  active: string | null
  selected: ReadonlySet<string>
  onSelect: (active: string | null, selected: ReadonlySet<string>) => void
  /** Ctrl+Enter passes `hasCtrl`, for a second way to open the item where there is one. */
  onOpen: (item: T, hasCtrl?: boolean) => void
  menuOf?: (item: T) => MenuEntries
  /** With it the active row and the one under the pointer show these, and a button for their menu. */
  actionsOf?: (item: T) => readonly RowAction[]
  /** Keys that the list itself has no use for. */
  onKey?: (event: KeyboardEvent, item: T | undefined) => void
  /** Text that is typed while the list has the focus is for another field: `onKey` moves the focus there. */
  takesText?: boolean
  /** With it the selected rows can be dragged. */
  onDrag?: (isDragging: boolean) => void
  className?: string
}

/**
 * Rows of one line each, however many: only those in sight are in the document. Arrows, Home and End move, Shift
 * extends, Ctrl adds single rows, Enter opens.
 */
export function RecordList<T>(props: Props<T>) {
  const { label, items, keyOf, render, active, selected, onSelect, onOpen, menuOf, onKey, onDrag } = props
  const { actionsOf, takesText } = props
  const [hovered, setHovered] = useState<string>()
  const list = useRef<HTMLDivElement>(null)
  const anchor = useRef<string | null>(null)
  const id = useId()
  const rows = useVirtualizer({
    count: items.length,
    getScrollElement: () => list.current,
    estimateSize: () => rowHeight,
    overscan: 6,
    paddingEnd: 8,
  })
  const at = items.findIndex(item => keyOf(item) === active)

  useEffect(() => {
    if (at >= 0) rows.scrollToIndex(at)
  }, [at, rows])

  const range = (from: number, to: number) =>
    new Set(items.slice(Math.min(from, to), Math.max(from, to) + 1).map(keyOf))

  const go = (to: number, extends_: boolean) => {
    const item = items[Math.max(0, Math.min(items.length - 1, to))]
    if (!item) return
    const key = keyOf(item)
    if (extends_ && at >= 0) {
      if (selected.size <= 1) anchor.current = active
      const start = items.findIndex(item => keyOf(item) === anchor.current)
      return onSelect(key, range(start < 0 ? at : start, items.indexOf(item)))
    }
    anchor.current = key
    onSelect(key, new Set([key]))
  }

  const press = (event: MouseEvent, i: number, key: string) => {
    const isPlain = event.button !== 0 || !(event.shiftKey || event.ctrlKey)
    // A press on a selected row keeps the whole selection, for a menu or a drag.
    if (isPlain) return selected.has(key) ? onSelect(key, selected) : go(i, false)
    if (event.shiftKey) return go(i, true)
    const next = new Set(selected)
    if (!next.delete(key)) next.add(key)
    anchor.current = key
    onSelect(key, next)
  }

  const openMenu = () => {
    const row = document.getElementById(`${id}-${at}`)
    if (row) openMenuBelow(row, 32)
  }

  const keyDown = (event: KeyboardEvent) => {
    const page = Math.max(1, Math.floor((list.current?.clientHeight ?? 0) / rowHeight) - 1)
    const ways: Record<string, number> = {
      ArrowDown: at + 1,
      ArrowUp: at < 0 ? items.length - 1 : at - 1,
      Home: 0,
      End: items.length - 1,
      PageDown: at + page,
      PageUp: at - page,
    }
    const to = ways[event.key]
    if (to !== undefined && !event.ctrlKey && !event.altKey) {
      event.preventDefault()
      go(to, event.shiftKey)
    } else if (event.key === 'a' && event.ctrlKey) {
      event.preventDefault()
      onSelect(active, range(0, items.length - 1))
    } else if (event.key === 'Enter' && items[at]) {
      event.preventDefault()
      if (!event.repeat) onOpen(items[at], event.ctrlKey)
    } else if (event.key === 'ContextMenu' || (event.key === 'F10' && event.shiftKey)) {
      event.preventDefault()
      openMenu()
    } else {
      onKey?.(event, items[at])
    }
  }

  const view = (
    <div
      {...focusHome}
      ref={list}
      role="listbox"
      aria-label={label}
      aria-multiselectable
      aria-activedescendant={at >= 0 ? `${id}-${at}` : undefined}
      tabIndex={0}
      onKeyDown={keyDown}
      onMouseLeave={() => setHovered(undefined)}
      data-edit-menu="off"
      onFocus={event => {
        if (event.target !== list.current) return
        if (at < 0) go(0, false)
        if (takesText) callInputMethod(list.current)
      }}
      onBlur={event => {
        if (event.target === list.current) list.current.contentEditable = 'inherit'
      }}
      onContextMenu={event => {
        if (!(event.target as Element).closest('[role=option]')) event.preventDefault()
      }}
      className={classes(
        'group/list min-h-0 grow overflow-y-auto caret-transparent outline-none',
        props.className,
      )}
    >
      <div contentEditable={false} className="relative" style={{ height: rows.getTotalSize() }}>
        {rows.getVirtualItems().map(({ index, start }) => {
          const item = items[index] as T
          const name = keyOf(item)
          return (
            <div
              key={name}
              id={`${id}-${index}`}
              role="option"
              aria-selected={selected.has(name)}
              aria-setsize={items.length}
              aria-posinset={index + 1}
              data-active={name === active || undefined}
              draggable={onDrag !== undefined}
              onDragStart={event => {
                event.dataTransfer.setData('application/x-velith-rows', name) // without data no drag begins
                event.dataTransfer.effectAllowed = 'move'
                const title = event.currentTarget.querySelector('bdi')?.textContent ?? ''
                showDragLabel(event, selected.size > 1 ? counted(selected.size, 'item') : title)
                onDrag?.(true)
              }}
              onDragEnd={() => onDrag?.(false)}
              onMouseDown={event => press(event, index, name)}
              // Something else can have been selected since the press, and the menu is for this row.
              onContextMenu={event => press(event, index, name)}
              onClick={event => {
                if (!event.shiftKey && !event.ctrlKey) go(index, false)
              }}
              onDoubleClick={() => onOpen(item)}
              onMouseEnter={actionsOf && (() => setHovered(name))}
              style={{ top: start }}
              className={classes(optionLook, actionsOf && 'pr-24')}
            >
              {render(item)}
              {actionsOf && (name === hovered || name === active) && (
                <RowActions actions={actionsOf(item)} onPress={() => list.current?.focus()} />
              )}
            </div>
          )
        })}
      </div>
    </div>
  )
  if (!menuOf) return view
  return <ContextMenu entries={() => (items[at] ? menuOf(items[at]) : [])}>{view}</ContextMenu>
}

/**
 * Makes the list editable while it has the focus: an input method serves only what can be edited, and must get the
 * first key too. Nothing is edited, as the focus moves to another field before the key has written anything.
 */
function callInputMethod(list: HTMLElement) {
  list.contentEditable = 'true'
  list.inputMode = 'none' // keeps the on-screen keyboard away
  list.onbeforeinput = event => event.preventDefault()
  getSelection()?.collapse(list, 0)
}

function openMenuBelow(element: Element, indent = 0) {
  const { left, bottom } = element.getBoundingClientRect()
  const place = { clientX: left + indent, clientY: bottom, bubbles: true, cancelable: true }
  element.dispatchEvent(new window.MouseEvent('contextmenu', place))
}

/** For the pointer only: the keyboard and screen readers find all of it in the row's menu. */
function RowActions({ actions, onPress }: { actions: readonly RowAction[]; onPress: () => void }) {
  const button = { tabIndex: -1, className: 'size-7! hover:bg-background/60!' }
  return (
    <div
      aria-hidden
      className="absolute inset-y-0 right-1.5 flex items-center gap-0.5"
      onMouseDown={event => {
        event.preventDefault()
        onPress()
      }}
      onClick={event => event.stopPropagation()}
      onDoubleClick={event => event.stopPropagation()}
    >
      {actions.map(({ label, icon, onSelect }) => (
        <IconButton
          key={label}
          {...button}
          label={label}
          icon={icon}
          onClick={event => event.detail < 2 && onSelect()}
        />
      ))}
      <IconButton
        {...button}
        label="More actions"
        icon={Ellipsis}
        onClick={event => openMenuBelow(event.currentTarget)}
      />
    </div>
  )
}
