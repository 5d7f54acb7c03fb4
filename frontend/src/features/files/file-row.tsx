import { ChevronDown, ChevronUp } from 'lucide-react'
import { memo } from 'react'
import { useStore } from 'zustand'

import { classes } from '@/ui/classes'
import { Tooltip } from '@/ui/tooltip'

import type { Browser } from './browser'
import { useDrag } from './drag'
import { FileIcon } from './file-icon'
import { exactDate, exactSize, formatDate, formatSize } from '../sftp/format'
import type { Column } from './rows'
import type { Entry } from './side'

export const rowHeight = 28

/** One grid for titles and rows. A narrow pane hides the permissions first, then the time. */
const grid = classes(
  'grid h-7 items-center gap-x-3 px-2',
  'grid-cols-[minmax(0,1fr)_60px] @min-[320px]:grid-cols-[minmax(0,1fr)_60px_80px] @min-[480px]:grid-cols-[minmax(0,1fr)_60px_80px_80px]',
)

const cells: Record<Column, string> = {
  name: 'flex',
  size: 'flex justify-end',
  modified: 'hidden justify-end @min-[320px]:flex',
  permissions: 'hidden justify-end @min-[480px]:flex',
}

const titles: Record<Column, string> = {
  name: 'Name',
  size: 'Size',
  modified: 'Modified',
  permissions: 'Permissions',
}

export function ColumnTitles({ browser }: { browser: Browser }) {
  const view = useStore(browser, state => state.view)
  const isInArchive = useStore(browser, state => state.archive !== undefined)
  const Arrow = view.isDescending ? ChevronDown : ChevronUp
  return (
    <div className="shrink-0 border-y border-border pr-2 pl-1 text-sm text-muted-foreground">
      <div className={grid}>
        {(Object.keys(titles) as Column[]).map(column => {
          const isSorted = view.column === column
          const order = view.isDescending ? 'descending' : 'ascending'
          return (
            <button
              key={column}
              type="button"
              aria-label={isSorted ? `${titles[column]}, sorted ${order}` : `Sort by ${column}`}
              onClick={() => browser.changeView({ column, isDescending: isSorted && !view.isDescending })}
              className={classes(
                cells[column],
                'items-center gap-1 rounded-xs hover:text-foreground',
                isSorted && 'text-foreground',
                isInArchive && (column === 'modified' || column === 'permissions') && 'invisible',
              )}
            >
              {titles[column]}
              {isSorted && (
                <Arrow
                  size={12}
                  className={classes('shrink-0', column !== 'name' && 'order-first')}
                  aria-hidden
                />
              )}
            </button>
          )
        })}
      </div>
    </div>
  )
}

/** Selected rows that touch make one block. */
const selectedLook = classes(
  'bg-accent text-accent-foreground has-[+[aria-selected=true]]:rounded-b-none [[aria-selected=true]+&]:rounded-t-none',
  'before:absolute before:inset-y-1.5 before:left-0 before:w-0.5 before:rounded-full before:bg-primary',
)

/**
 * The outline of the focused row. Without a selection the button at the foot acts on this row, so the outline also
 * shows while the keyboard is elsewhere.
 */
const focusedLook = classes(
  'group-focus/list:outline-2',
  'not-group-focus/list:outline-input group-data-nothing-selected/list:not-group-focus/list:outline-1',
)

interface RowProps {
  id: string
  entry: Entry
  place: number
  count: number
  top: number
  isSelected: boolean
  isFocused: boolean
  isLeaving: boolean
  isDropTarget: boolean
}

export const FileRow = memo(function FileRow(props: RowProps) {
  const { id, entry, place, count, top, isSelected, isFocused, isLeaving, isDropTarget } = props
  const { name, path, isDir, isLink, size, modified, permissions } = entry
  const exact = [
    name,
    isLink && 'Link',
    size !== undefined && exactSize(size),
    modified !== undefined && exactDate(modified),
    permissions,
  ]
  const detail = classes(
    'text-sm whitespace-nowrap tabular-nums',
    !isSelected && 'text-muted-foreground group-hover/row:text-current',
  )
  const row = (
    <div
      id={id}
      role="option"
      aria-label={name}
      aria-selected={isSelected}
      aria-disabled={isLeaving || undefined}
      aria-setsize={count}
      aria-posinset={place + 1}
      data-place={place}
      data-drop-folder={isDir && !isLeaving ? path : undefined}
      style={{ top }}
      className={classes(
        grid,
        'group/row absolute inset-x-1 rounded-sm -outline-offset-2',
        isSelected ? selectedLook : 'hover:bg-accent/50 hover:text-accent-foreground',
        isFocused && !isDropTarget && focusedLook,
        isDropTarget && 'outline-2 outline-primary',
        isLeaving && 'opacity-40',
      )}
    >
      <span className={classes(cells.name, 'items-center gap-2')}>
        <FileIcon entry={entry} />
        <bdi className="overflow-hidden text-ellipsis whitespace-pre">{name.replaceAll('\n', '↵')}</bdi>
      </span>
      <span className={classes(cells.size, detail)}>{size !== undefined && formatSize(size)}</span>
      <span className={classes(cells.modified, detail)}>
        {modified !== undefined && formatDate(modified)}
      </span>
      <span className={classes(cells.permissions, detail, 'font-mono')}>{permissions}</span>
    </div>
  )
  return (
    <Tooltip
      text={<bdi className="wrap-anywhere whitespace-pre-wrap">{exact.filter(Boolean).join('\n')}</bdi>}
      align="start"
      delay={700}
      // It would lie over the folders that a drag aims at.
      showsIf={() => useDrag.getState().drag === undefined}
    >
      {row}
    </Tooltip>
  )
})
