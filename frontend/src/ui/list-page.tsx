import { CircleAlert } from 'lucide-react'
import { useLayoutEffect, useRef, type KeyboardEvent, type ReactNode } from 'react'

import { Button } from './button'
import { CutText } from './cut-text'
import { focusHome, focusPage, isFocusLost } from './focus'
import type { MenuEntries } from './menu'
import { RecordList, type RowAction } from './record-list'
import { SearchField } from './search-field'
import type { Selection } from './use-selection'

interface Props<T> {
  /** What a screen reader calls the page, and its list. */
  label: string
  listLabel?: string
  heading: ReactNode
  actions: ReactNode
  search: { label: string; text: string; onChange: (text: string) => void }
  items: readonly T[]
  /** Stands in place of the list while there are no items. */
  placeholder: ReactNode
  selection: Selection<T>
  render: (item: T) => ReactNode
  menuOf: (item: T) => MenuEntries
  actionsOf: (item: T) => readonly RowAction[]
  onOpen: (item: T, hasCtrl?: boolean) => void
  onEdit: (item: T) => void
  onDelete: () => void
  onBack?: () => void
  onDrag?: (isDragging: boolean) => void
}

/** A page that is one list, with a search above it. Whatever is typed on the list goes into the search. */
export function ListPage<T extends { id: string }>(props: Props<T>) {
  const { label, search, items, selection, onOpen } = props
  const page = useRef<HTMLElement>(null)
  const field = useRef<HTMLInputElement>(null)
  const { active } = selection
  const isEmpty = items.length === 0

  // The focus is lost when the list goes with its last row, or the placeholder's button when a first row comes.
  useLayoutEffect(() => {
    if (isFocusLost()) focusPage()
  }, [isEmpty])

  const searchFor = (text: string) => {
    search.onChange(text)
    selection.select(null)
  }

  const pageKey = (event: KeyboardEvent) => {
    if (event.key !== 'f' || !event.ctrlKey) return
    event.preventDefault()
    field.current?.focus()
    field.current?.select()
  }

  const fieldKey = (event: KeyboardEvent) => {
    const list = page.current?.querySelector<HTMLElement>('[role=listbox]')
    if (event.key === 'Enter' && active && !event.repeat) onOpen(active, event.ctrlKey)
    else if (event.key === 'Escape' && search.text) searchFor('')
    else if (event.key === 'Escape') list?.focus()
    else if (event.key === 'Backspace' && !search.text && isEmpty && !event.repeat) props.onBack?.()
    else if (event.key === 'ArrowDown' && active) {
      // While one searches, the best match is selected already, so the arrow goes on to the next one.
      if (search.text) selection.select((items[items.indexOf(active) + 1] ?? active).id)
      list?.focus()
    } else return
    event.preventDefault()
  }

  const listKey = (event: KeyboardEvent, item: T | undefined) => {
    const isText = [...event.key].length === 1 && !event.ctrlKey && !event.altKey && !event.metaKey
    if (event.key === 'F2' && item) props.onEdit(item)
    else if (event.key === 'Delete') props.onDelete()
    else if (event.key === 'Escape') searchFor('')
    else if (event.key === 'Backspace' && !search.text) props.onBack?.()
    else if (isText || event.keyCode === takenByInputMethod || event.key === 'Backspace') {
      field.current?.focus()
      field.current?.setSelectionRange(search.text.length, search.text.length)
    }
  }

  return (
    <section
      ref={page}
      aria-label={label}
      className="@container flex h-full min-h-0 flex-col"
      onKeyDown={pageKey}
    >
      <header className="flex items-center gap-2 px-4 pt-4 pb-3 lg:px-6">
        {props.heading}
        <SearchField
          {...focusHome}
          ref={field}
          className="w-48 shrink-0 lg:w-64"
          aria-label={search.label}
          placeholder={search.label}
          value={search.text}
          onChange={event => searchFor(event.target.value)}
          onKeyDown={fieldKey}
        />
        {props.actions}
      </header>
      {isEmpty ? (
        props.placeholder
      ) : (
        <RecordList
          label={props.listLabel ?? label}
          className="px-2 lg:px-4"
          items={items}
          keyOf={keyOf}
          render={props.render}
          active={active?.id ?? null}
          selected={selection.ids}
          onSelect={selection.select}
          onOpen={onOpen}
          menuOf={props.menuOf}
          actionsOf={props.actionsOf}
          takesText
          onKey={listKey}
          onDrag={props.onDrag}
        />
      )}
    </section>
  )
}

/** The code of keys that the input method has taken. */
const takenByInputMethod = 229

const keyOf = ({ id }: { id: string }) => id

/** All rows have the same columns, so that these line up. In a narrow list the fourth goes first, then the fifth. */
export const rowLook =
  'grid h-full items-center gap-3 rounded-md px-2 grid-cols-[16px_minmax(0,1fr)_minmax(0,1fr)] @min-[620px]:grid-cols-[16px_minmax(0,1fr)_minmax(0,1fr)_104px] @min-[860px]:grid-cols-[16px_minmax(0,1fr)_minmax(0,1.3fr)_minmax(0,0.8fr)_104px]'

/** Muted text can't be read on the colour of a marked row. */
export const quietLook =
  'text-sm text-muted-foreground in-aria-selected:text-accent-foreground in-[[role=option]:hover]:text-accent-foreground'

export const TagsCell = ({ tags = [] }: { tags: readonly string[] | undefined }) => (
  <CutText className={`${quietLook} hidden @min-[860px]:block`}>{tags.join(' · ')}</CutText>
)

export const LastCell = ({ children }: { children: ReactNode }) => (
  <span className={`${quietLook} hidden truncate text-right tabular-nums @min-[620px]:block`}>
    {children}
  </span>
)

/** A record that can't be decrypted or read. `onDelete` is missing for those who may not delete it. */
export const UnreadableRow = ({ reason, onDelete }: { reason: string; onDelete?: () => void }) => (
  <div className={rowLook}>
    <CircleAlert size={16} className="text-destructive-mark" aria-hidden />
    <span className="truncate">Can't be read</span>
    <div className="col-[3/-1] flex items-center gap-3">
      <CutText className={`${quietLook} grow`}>{reason}</CutText>
      {onDelete && (
        <Button
          tabIndex={-1}
          className="h-6!"
          onMouseDown={event => event.preventDefault()}
          onClick={onDelete}
        >
          Delete
        </Button>
      )}
    </div>
  </div>
)
