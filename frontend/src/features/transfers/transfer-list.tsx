import { useVirtualizer } from '@tanstack/react-virtual'
import { useEffect, useId, useRef, useState, type KeyboardEvent } from 'react'

import { classes } from '@/ui/classes'

import { act, offers, turnTo } from './actions'
import { filesByUrgency, innerRow, type Row } from './rows'
import { TransferRow } from './transfer-row'
import type { Job } from './types'

/** A folder can have thousands of files, so their rows are made when they show. */
type Line = { row: Row; file?: Job }

const keyOf = ({ row, file }: Line) => file?.jobId ?? row.key
const rowOf = ({ row, file }: Line) => (file ? innerRow(row, file) : row)

/** Only the rows that show are in the document. */
export function TransferList({
  rows,
  openFolders,
  onToggle,
}: {
  rows: Row[]
  openFolders: ReadonlySet<string>
  onToggle: (key: string) => void
}) {
  const listId = useId()
  const scroller = useRef<HTMLDivElement>(null)
  const [currentKey, setCurrentKey] = useState<string>()
  const lines = rows.flatMap((row): Line[] =>
    openFolders.has(row.key) ? [{ row }, ...filesByUrgency(row).map(file => ({ row, file }))] : [{ row }],
  )
  const current = Math.max(0, currentKey ? lines.findIndex(line => keyOf(line) === currentKey) : 0)
  const virtual = useVirtualizer({
    count: lines.length,
    getScrollElement: () => scroller.current,
    getItemKey: index => keyOf(lines[index]!),
    estimateSize: () => 56,
    overscan: 2,
    useFlushSync: false,
  })
  const shown = virtual.getVirtualItems()

  const newestDrop = rows[0]?.drop
  useEffect(() => scroller.current?.scrollTo({ top: 0 }), [newestDrop])

  const goTo = (index: number) => {
    const line = lines[index]
    if (!line) return
    setCurrentKey(keyOf(line))
    virtual.scrollToIndex(index)
  }
  const press = (event: KeyboardEvent) => {
    const line = lines[current]
    if (!line || event.target !== event.currentTarget) return
    const row = rowOf(line)
    const can = offers(row)
    const isOpen = openFolders.has(row.key)
    const toggle = () => row.kind === 'folder' && onToggle(row.key)
    const actions: Record<string, () => unknown> = {
      ArrowDown: () => goTo(current + 1),
      ArrowUp: () => goTo(current - 1),
      Home: () => goTo(0),
      End: () => goTo(lines.length - 1),
      ArrowRight: () => isOpen || toggle(),
      ArrowLeft: () =>
        line.file ? goTo(lines.findIndex(({ row }) => row === line.row)) : isOpen && toggle(),
      Enter: () => (row.tally.conflict > 0 ? turnTo(row.jobs) : can.retry ? act('retry', row) : toggle()),
      ' ': () => act(can.pause ? 'pause' : 'resume', row),
      Delete: () => act('cancel', row),
    }
    if (!actions[event.key]) return
    event.preventDefault()
    actions[event.key]!()
  }

  return (
    <div
      ref={scroller}
      role="tree"
      aria-label="Transfers"
      aria-activedescendant={`${listId}-${current}`}
      tabIndex={0}
      onKeyDown={press}
      className="group/list min-h-0 overflow-y-auto border-t border-foreground/10 outline-none"
    >
      <div className="relative" style={{ height: virtual.getTotalSize() }}>
        {shown.map(({ key, index, start }) => {
          const row = rowOf(lines[index]!)
          const isOpen = openFolders.has(row.key)
          return (
            <div
              key={key}
              ref={virtual.measureElement}
              data-index={index}
              id={`${listId}-${index}`}
              role="treeitem"
              aria-level={row.isInner ? 2 : 1}
              aria-expanded={row.kind === 'folder' ? isOpen : undefined}
              onFocus={() => setCurrentKey(row.key)}
              style={{ top: start }}
              className={classes(
                'absolute inset-x-0 rounded-md -outline-offset-3',
                index === current && 'group-focus-visible/list:outline-2',
              )}
            >
              <TransferRow
                row={row}
                isOpen={isOpen}
                isCurrent={index === current}
                onToggle={() => row.kind === 'folder' && onToggle(row.key)}
              />
            </div>
          )
        })}
      </div>
    </div>
  )
}
