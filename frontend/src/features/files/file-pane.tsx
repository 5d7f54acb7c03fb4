import { Ellipsis } from 'lucide-react'
import { useEffect, useMemo, useRef, useState, type KeyboardEvent, type ReactNode } from 'react'
import { useStore } from 'zustand'

import { Button, IconButton } from '@/ui/button'
import { isDialogOpen } from '@/ui/focus'
import { Menu } from '@/ui/menu'
import { SearchField } from '@/ui/search-field'
import { Spinner } from '@/ui/spinner'
import { useAfter } from '@/ui/use-after'

import type { Browser } from './browser'
import { commandFor, folderCommands, transferCommand, type Pane, type Question } from './commands'
import { DeleteDialog } from './delete-dialog'
import { dropZone, useDrag } from './drag'
import { DragLabel } from './drag-label'
import { FileList } from './file-list'
import { ColumnTitles } from './file-row'
import { countOf, formatCount } from './format'
import { handle, pressedKeys } from './keys'
import { PathBar } from './path-bar'
import { PermissionsDialog } from './permissions-dialog'
import { selectedRows } from './rows'

interface Props {
  browser: Browser
  other: Browser | undefined
  title: ReactNode
  /** Stands between the path and the rows. */
  band?: ReactNode
  /** Takes the place of reading again while there is nobody to ask. */
  onReconnect?: () => void
  toOtherSide: () => void
}

/** One side's files, the same for this computer and for a server. */
export function FilePane({ browser, other, title, band, onReconnect, toOtherSide }: Props) {
  const { side, path, wanted, view, leaving } = useStore(browser)
  const isDropTarget = useDrag(({ target }) => target?.browser === browser && target.folder === path)
  const [question, ask] = useState<Question>()
  const body = useRef<HTMLDivElement>(null)
  const pathField = useRef<HTMLInputElement>(null)
  const filterField = useRef<HTMLInputElement>(null)
  const pane: Pane = { browser, other, ask }

  /** The list, or the name that is being typed in it. A menu calls this after its item has opened a dialog. */
  const focus = () => {
    if (isDialogOpen()) return
    const find = (selector: string) => body.current?.querySelector<HTMLElement>(selector)
    const target = find('input') ?? find('[role=listbox]')
    target?.focus({ preventScroll: true })
  }

  const hasAsked = useRef(false)
  useEffect(() => {
    if (hasAsked.current && !question) focus()
    hasAsked.current = question !== undefined
  }, [question])

  function keyDown(event: KeyboardEvent) {
    // React hands on the keys of menus too, wherever those lie.
    if (!event.currentTarget.contains(event.target as Node)) return
    const keys = pressedKeys(event)
    const own: Record<string, (() => void) | undefined> = {
      'Ctrl+L': () => selectAllOf(pathField.current),
      'Ctrl+F': () => selectAllOf(filterField.current),
      'Alt+Left': browser.goBack,
      'Alt+Right': browser.goForward,
      'Alt+Up': browser.goUp,
      F5: onReconnect,
    }
    handle(event, own[keys] ?? commandFor(folderCommands(browser), keys))
  }

  const Dialog = question?.kind === 'delete' ? DeleteDialog : PermissionsDialog
  return (
    <section
      aria-label={`Side of ${side.name}`}
      className="@container flex size-full flex-col"
      onKeyDown={keyDown}
      {...dropZone(browser)}
    >
      <header className="flex h-12 shrink-0 items-center gap-1 pr-3 pl-3">
        <h2 className="flex min-w-0 grow items-center gap-2 font-semibold">
          {title}
          {(wanted !== undefined || leaving.size > 0) && <LateSpinner />}
        </h2>
        <SearchField
          ref={filterField}
          className="w-28 shrink-0 @min-[480px]:w-44"
          aria-label={`Filter on ${side.name}`}
          placeholder="Filter"
          value={view.filter}
          onChange={event => browser.changeView({ filter: event.target.value })}
          onKeyDown={event => {
            if (event.key === 'Escape') browser.changeView({ filter: '' })
            if (['Escape', 'Enter', 'ArrowDown'].includes(event.key)) handle(event, focus)
          }}
        />
        <Menu
          trigger={<IconButton label="Folder menu" icon={Ellipsis} />}
          entries={folderCommands(browser)}
          onClosed={focus}
        />
      </header>
      <PathBar browser={browser} field={pathField} focusList={focus} />
      {band}
      <div ref={body} className="relative flex min-h-0 grow flex-col">
        <ColumnTitles browser={browser} />
        <FileList pane={pane} label={`Files on ${side.name}`} focus={focus} onTab={toOtherSide} />
        {isDropTarget && (
          <div className="pointer-events-none absolute inset-0 border-2 border-primary bg-primary/5" />
        )}
      </div>
      <Foot pane={pane} focusList={focus} />
      <DragLabel source={browser} />
      {question && <Dialog browser={browser} entries={question.entries} onClose={() => ask(undefined)} />}
    </section>
  )
}

function selectAllOf(field: HTMLInputElement | null) {
  field?.focus()
  field?.select()
}

const LateSpinner = () => useAfter(200) && <Spinner size={14} />

function Foot({ pane, focusList }: { pane: Pane; focusList: () => void }) {
  const { rows, selected, path, failure } = useStore(pane.browser)
  const count = useMemo(() => selectedRows(rows, selected).length, [rows, selected])
  const transfer = transferCommand(pane)
  return (
    <footer className="flex h-10 shrink-0 items-center gap-2 border-t border-border px-3">
      <span role="status" className="grow truncate text-sm text-muted-foreground tabular-nums">
        {path && !failure && countOf(rows.length, 'item')}
        {count > 0 && `, ${formatCount(count)} selected`}
      </span>
      {transfer && (
        <Button
          icon={transfer.icon}
          className="h-7!"
          title={transfer.shortcut}
          disabled={rows.length === 0}
          onClick={() => {
            focusList()
            transfer.onSelect?.()
          }}
        >
          {transfer.label}
        </Button>
      )}
    </footer>
  )
}
