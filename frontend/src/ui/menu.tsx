import { Check, ChevronRight, type LucideIcon } from 'lucide-react'
import { ContextMenu as Context, DropdownMenu as Dropdown } from 'radix-ui'
import { Fragment, useRef, useState, type ReactNode, type SyntheticEvent } from 'react'

import { classes } from './classes'
import { Keys } from './keys'
import { ignoresRestingPointer } from './resting-pointer'
import { instead, itemLook, surfaceLook } from './surface'

export interface MenuItem {
  label: string
  icon?: LucideIcon
  shortcut?: string
  /** A choice that is on or off. */
  checked?: boolean
  /** The action can't be taken back. */
  danger?: boolean
  disabled?: boolean
  /** A second line: why it is disabled. */
  hint?: string
  onSelect?: () => void
  items?: MenuEntries
}

/** Groups of items with a line between them. What is false or missing is left out. */
export type MenuEntries = readonly (MenuItem | 'line' | false | null | undefined)[]

/**
 * The entries, or a function that gives them when the menu opens. Those stay until it closes: they act on what it was
 * opened for, whatever changes meanwhile.
 */
type MadeEntries = MenuEntries | (() => MenuEntries)

type Kind = typeof Dropdown | typeof Context

function Entries({ kind, entries }: { kind: Kind; entries: MadeEntries }) {
  const Menu = kind as typeof Dropdown
  const [atOpening] = useState(() => (typeof entries === 'function' ? entries() : undefined))
  const made = atOpening ?? (entries as MenuEntries)
  const shown = made.filter(entry => Boolean(entry)) as (MenuItem | 'line')[]
  return shown.map((entry, i) => {
    if (entry === 'line')
      return i > 0 && i < shown.length - 1 && shown[i - 1] !== 'line' ? (
        <Menu.Separator key={`line ${i}`} className="-mx-1 my-1 h-px bg-input" />
      ) : (
        <Fragment key={`line ${i}`} />
      )
    const { label, icon: Icon, shortcut, checked, danger, disabled, hint, onSelect, items } = entry
    const content = (
      <>
        {Icon ? (
          <Icon size={16} className={classes('shrink-0', danger && 'text-destructive-mark')} aria-hidden />
        ) : (
          checked !== undefined && <Check size={16} className={checked ? '' : 'invisible'} aria-hidden />
        )}
        <span className="grow truncate pr-4">
          {label}
          {hint && <span className="line-clamp-3 text-sm wrap-anywhere whitespace-normal">{hint}</span>}
        </span>
        {shortcut && <Keys text={shortcut} />}
      </>
    )
    if (items)
      return (
        <Menu.Sub key={i}>
          <Menu.SubTrigger
            {...ignoresRestingPointer}
            disabled={disabled}
            className={classes(itemLook, 'data-[state=open]:bg-accent')}
          >
            {content}
            <ChevronRight size={14} aria-hidden />
          </Menu.SubTrigger>
          <Menu.Portal>
            <Menu.SubContent
              className={classes(surfaceLook, 'max-h-96 max-w-96 min-w-48 overflow-y-auto p-1')}
            >
              <Entries kind={kind} entries={items} />
            </Menu.SubContent>
          </Menu.Portal>
        </Menu.Sub>
      )
    return (
      <Menu.Item
        key={i}
        {...ignoresRestingPointer}
        disabled={disabled}
        onSelect={onSelect}
        className={classes(itemLook, hint && 'h-auto! py-1')}
      >
        {content}
      </Menu.Item>
    )
  })
}

const menuLook = classes(
  surfaceLook,
  'max-h-(--radix-popper-available-height) max-w-80 min-w-48 overflow-y-auto p-1',
)

/** A press of the mouse button that takes less than this many milliseconds is a click. */
const longestClick = 500

/**
 * Letting the mouse button go chooses the item under the pointer, so that one can press, go to an item and let go. But
 * a hand that only clicks moves a little too, and must choose nothing.
 */
function useClickOpens() {
  const pressedAt = useRef(0)
  return {
    press: (event: SyntheticEvent) => void (pressedAt.current = event.timeStamp),
    release: (event: SyntheticEvent) =>
      event.timeStamp - pressedAt.current < longestClick && event.stopPropagation(),
  }
}

export function Menu({
  trigger,
  entries,
  align = 'end',
  side,
  onClosed,
}: {
  trigger: ReactNode
  entries: MadeEntries
  align?: 'start' | 'center' | 'end'
  side?: 'top' | 'right' | 'bottom' | 'left'
  /** Moves the focus after the menu has closed. Without it the trigger gets the focus. */
  onClosed?: () => void
}) {
  const { press, release } = useClickOpens()
  return (
    <Dropdown.Root modal={false}>
      <Dropdown.Trigger asChild onPointerDown={press}>
        {trigger}
      </Dropdown.Trigger>
      <Dropdown.Portal>
        <Dropdown.Content
          align={align}
          side={side}
          sideOffset={4}
          collisionPadding={8}
          className={menuLook}
          onPointerUpCapture={release}
          onCloseAutoFocus={instead(onClosed)}
        >
          <Entries kind={Dropdown} entries={entries} />
        </Dropdown.Content>
      </Dropdown.Portal>
    </Dropdown.Root>
  )
}

/** The menu of whatever it surrounds, by the right button or the menu key. */
export function ContextMenu({
  entries,
  onClosed,
  children,
}: {
  entries: MadeEntries
  /** Moves the focus after the menu has closed. Without it the focus returns to where it was. */
  onClosed?: () => void
  children: ReactNode
}) {
  const { press, release } = useClickOpens()
  return (
    <Context.Root modal={false}>
      <Context.Trigger asChild onContextMenu={press}>
        {children}
      </Context.Trigger>
      <Context.Portal>
        <Context.Content
          collisionPadding={8}
          className={menuLook}
          onPointerUpCapture={release}
          onCloseAutoFocus={instead(onClosed)}
        >
          <Entries kind={Context} entries={entries} />
        </Context.Content>
      </Context.Portal>
    </Context.Root>
  )
}
