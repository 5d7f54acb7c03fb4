import type { KeyboardEvent, ReactNode } from 'react'

import { CheckMark } from './checkbox'
import { RecordList } from './record-list'
import { useSelection } from './use-selection'

interface Tickable {
  id: string
  isTicked: boolean
}

/** Rows to choose from. The space bar ticks the selected ones. */
export function TickList<T extends Tickable>({
  label,
  items,
  onTick,
  onEnter,
  render,
}: {
  label: string
  items: readonly T[]
  onTick: (items: readonly T[], isTicked: boolean) => void
  onEnter: () => void
  /** Its `toggle` is for the row's `TickBox`. */
  render: (item: T, toggle: () => void) => ReactNode
}) {
  const { active, ids, chosen, select } = useSelection(items)
  const toggle = (items: readonly T[]) => onTick(items, !items.every(({ isTicked }) => isTicked))
  const keyDown = (event: KeyboardEvent) => {
    if (event.key === ' ') toggle(chosen)
    else if (event.key === 'Enter') onEnter()
    else return
    event.preventDefault()
    event.stopPropagation()
  }
  return (
    <div
      className="-ml-2 flex min-h-20 flex-col"
      style={{ height: Math.min(items.length, 8.5) * 40 + 8 }}
      onKeyDownCapture={keyDown}
    >
      <RecordList
        label={label}
        items={items}
        keyOf={({ id }) => id}
        render={item => render(item, () => toggle([item]))}
        active={active?.id ?? null}
        selected={ids}
        onSelect={select}
        onOpen={item => toggle([item])}
      />
    </div>
  )
}

export const TickBox = ({
  label,
  isTicked,
  isNeeded = false,
  onToggle,
}: {
  label: string
  isTicked: boolean
  /** The row can't be unticked, because another row needs it. */
  isNeeded?: boolean
  onToggle: () => void
}) => (
  <span
    role="checkbox"
    aria-label={label}
    aria-checked={isTicked}
    aria-disabled={isNeeded}
    className="grid h-full place-items-center"
    onClick={onToggle}
    onDoubleClick={event => event.stopPropagation()}
  >
    <CheckMark checked={isTicked} disabled={isNeeded} />
  </span>
)
