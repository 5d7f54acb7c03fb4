import { useEffect, useState, type ReactNode } from 'react'

import { RecordList } from './record-list'
import { SearchField } from './search-field'

interface Props<T> {
  /** What the field asks for. */
  label: string
  /** What a screen reader calls the list. */
  listLabel: string
  text: string
  onText: (text: string) => void
  /** What the text finds, the best first: Enter opens it. */
  items: readonly T[]
  keyOf: (item: T) => string
  render: (item: T, isChosen: boolean) => ReactNode
  /** Ctrl+Enter passes `hasCtrl`, for a second way to open the item where there is one. */
  onOpen: (item: T, hasCtrl?: boolean) => void
  /** In place of the list while nothing is found. */
  children: ReactNode
}

/** A field to search in, with what it finds below. The arrows choose there, and the keyboard stays in the field. */
export function Finder<T>(props: Props<T>) {
  const { items, keyOf, text, onText, onOpen } = props
  const [active, setActive] = useState<string | null>(null)
  const at = Math.max(
    0,
    items.findIndex(item => keyOf(item) === active),
  )
  const chosen = items[at]
  // What is marked stays so when others come before it, as hosts do that have just been connected: somebody has read it,
  // and Enter must not open another.
  useEffect(() => setActive(chosen ? keyOf(chosen) : null))
  return (
    <>
      <SearchField
        data-pane-focus
        aria-label={props.label}
        placeholder={props.label}
        value={text}
        onChange={event => {
          onText(event.target.value)
          setActive(null)
        }}
        onKeyDown={event => {
          if (event.key === 'Escape') onText('')
          if (!chosen) return
          if (event.key === 'Enter') onOpen(chosen, event.ctrlKey)
          const step = { ArrowDown: 1, ArrowUp: -1 }[event.key]
          if (!step) return
          event.preventDefault()
          setActive(keyOf(items.at((at + step) % items.length)!))
        }}
      />
      {chosen ? (
        <RecordList
          label={props.listLabel}
          items={items}
          keyOf={keyOf}
          active={keyOf(chosen)}
          selected={new Set([keyOf(chosen)])}
          onSelect={setActive}
          onOpen={onOpen}
          render={item => props.render(item, item === chosen)}
        />
      ) : (
        props.children
      )}
    </>
  )
}
