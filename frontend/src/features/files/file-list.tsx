import { useVirtualizer } from '@tanstack/react-virtual'
import { CircleAlert, FolderOpen, Search } from 'lucide-react'
import {
  useId,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
  type KeyboardEvent,
  type MouseEvent,
  type PointerEvent,
} from 'react'
import { useStore } from 'zustand'

import { Button } from '@/ui/button'
import { classes } from '@/ui/classes'
import { EmptyState, Loading } from '@/ui/empty-state'
import { isDialogOpen } from '@/ui/focus'
import { ContextMenu, type MenuEntries } from '@/ui/menu'

import type { Browser } from './browser'
import { commandFor, folderCommands, rowCommands, rowKeys, transferCommand, type Pane } from './commands'
import { followPress, useDrag } from './drag'
import { keepClear } from '../transfers/clearance'
import { FileRow, rowHeight } from './file-row'
import { countOf } from '../sftp/format'
import { isLetter, once, pressedKeys, selectionKeys, take } from './keys'
import { NameField } from './name-field'
import { indexOf, selectedRows } from './rows'

const padding = 4

/** Room to click below the last row. */
const freeSpace = rowHeight

const placeOf = ({ target }: MouseEvent) =>
  Number((target as Element).closest<HTMLElement>('[data-place]')?.dataset.place ?? -1)

/** The rows of a folder, however many: only those in sight are in the document. */
export function FileList({
  pane,
  label,
  focus,
  onReconnect,
  onTab,
}: {
  pane: Pane
  label: string
  focus: () => void
  /** While the session is lost, Enter calls this and opens nothing. */
  onReconnect: (() => void) | undefined
  onTab: () => void
}) {
  const { browser } = pane
  const { rows, selected, focused, leaving, wanted, naming, scrollWish, failure, archive } = useStore(browser)
  const dropFolder = useDrag(({ target }) => (target?.browser === browser ? target.folder : undefined))
  const [menu, setMenu] = useState<MenuEntries>([])
  const scroller = useRef<HTMLDivElement>(null)
  const list = useRef<HTMLDivElement>(null)
  const id = useId()
  const choosing = useMemo(() => selectionKeys(browser), [browser])
  const at = useMemo(() => indexOf(rows, focused), [rows, focused])
  const showsNoneSelected = useMemo(() => selectedRows(rows, selected).length === 0, [rows, selected])

  // The field that names a new entry lies above the first row.
  const paddingStart = padding + (naming && naming.kind !== 'rename' ? rowHeight : 0)
  const topOf = (place: number) => paddingStart + place * rowHeight
  const inSight = useVirtualizer({
    count: rows.length,
    getScrollElement: () => scroller.current,
    estimateSize: () => rowHeight,
    initialOffset: browser.scroll.top,
    overscan: 8,
    paddingStart,
    paddingEnd: freeSpace,
  })

  useLayoutEffect(() => keepClear(scroller.current), [])

  // A list that comes back into view is scrolled to where it was.
  const grantedWish = useRef(scrollWish)
  useLayoutEffect(() => {
    const element = scroller.current!
    const isNew = grantedWish.current !== scrollWish
    grantedWish.current = scrollWish
    if (!isNew) element.scrollTop = browser.scroll.top
    else if ('top' in scrollWish) element.scrollTop = scrollWish.top
    else scrollIntoSight(element, topOf(at))
    browser.scroll.top = element.scrollTop
  }, [scrollWish])

  function pointerDown(event: PointerEvent) {
    const place = placeOf(event)
    const row = rows[place]
    if (!row) return event.ctrlKey || event.shiftKey || browser.unselect()
    if (event.button === 0 && (event.ctrlKey || event.shiftKey))
      return browser.pick(place, event.shiftKey ? 'range' : 'toggle')
    // A press on one of many selected rows may be the start of dragging them all, so they stay selected.
    browser.pick(place, selected.has(row.name) ? 'focus' : 'only')
    if (event.button === 0 && !leaving.has(row.path))
      followPress(event, browser, () => {
        const now = browser.getState().rows.findIndex(({ path }) => path === row.path)
        if (now >= 0) browser.pick(now, 'only')
      })
  }

  function openMenuByKey() {
    const target = document.getElementById(`${id}-${at}`) ?? list.current!
    const box = (target === list.current ? scroller.current! : target).getBoundingClientRect()
    const place = { clientX: box.left + 32, clientY: box.top + rowHeight }
    target.dispatchEvent(new window.MouseEvent('contextmenu', { ...place, bubbles: true, cancelable: true }))
  }

  /** Whether nobody has gone on since, to another row or out of the list. */
  const hasStayed = (choice: number) =>
    browser.getState().choice === choice && document.activeElement === list.current

  /**
   * Finds what is to be done when its turn comes, and does it unless somebody has left the list or a question has come
   * meanwhile. False if there is nothing to do.
   */
  const inTurn = (find: () => (() => void) | undefined, waitsFor?: () => Promise<unknown> | undefined) =>
    browser.inTurn(() => {
      const action = find()
      if (document.activeElement === list.current && !isDialogOpen()) action?.()
      return action !== undefined
    }, waitsFor)

  /** An entry can be sent before it has a row, even if that will be the folder's first one. */
  const rowCommand = (keys: string) => commandFor([transferCommand(pane), ...rowCommands(pane)], keys)

  /** Whether the key has a use here, now or perhaps when its turn comes. */
  function press(event: KeyboardEvent): boolean {
    const keys = pressedKeys(event)
    const choose = choosing.press(event, Math.floor(heightInSight(scroller.current!) / rowHeight))
    const nameToCome = () => (isLetter(event) ? browser.nextNameWith(event.key) : undefined)
    if (choose()) return inTurn(choose, () => browser.arrival() ?? nameToCome())
    const own: Record<string, (() => void) | undefined> = {
      Tab: onTab,
      Backspace: browser.goUp,
      ContextMenu: openMenuByKey,
      'Shift+F10': openMenuByKey,
      Enter: onReconnect ?? (failure && !browser.arrival() ? browser.readAgain : undefined),
      Escape() {
        if (browser.getState().view.filter) browser.changeView({ filter: '' })
        else browser.unselect()
      },
    }
    if (own[keys]) return inTurn(() => own[keys])
    const waitsFor = rowKeys[keys]
    return waitsFor !== undefined && inTurn(() => once(event, rowCommand(keys)), browser[waitsFor])
  }

  return (
    <div
      ref={scroller}
      data-file-scroller
      className="relative min-h-0 grow overflow-x-hidden overflow-y-scroll pb-(--covered)"
      onScroll={event => (browser.scroll.top = event.currentTarget.scrollTop)}
    >
      <ContextMenu entries={menu} onClosed={focus}>
        <div
          ref={list}
          role="listbox"
          aria-label={label}
          aria-multiselectable
          aria-activedescendant={at >= 0 ? `${id}-${at}` : undefined}
          tabIndex={0}
          data-pane-focus
          data-nothing-selected={showsNoneSelected || undefined}
          style={rows.length > 0 ? { height: inSight.getTotalSize() } : undefined}
          className={classes(
            'group/list relative flex min-h-full -outline-offset-2',
            rows.length > 0 && 'outline-none',
          )}
          onKeyDown={event => event.target === list.current && press(event) && take(event)}
          onBlur={choosing.endWord}
          onPointerDown={pointerDown}
          onDoubleClick={event => {
            const row = rows[placeOf(event)]
            if (row && row.path !== wanted && !leaving.has(row.path) && !event.ctrlKey && !event.shiftKey)
              inTurn(() => rowCommand('Enter'), browser.arrivalOfChosen)
          }}
          onContextMenu={event => {
            const commands = placeOf(event) >= 0 ? rowCommands(pane) : []
            setMenu(commands.length > 0 ? commands : folderCommands(pane))
          }}
        >
          {rows.length === 0 && !naming && (
            <NoRows
              browser={browser}
              isLost={onReconnect !== undefined}
              takesDrops={pane.other !== undefined && !archive}
              focus={focus}
            />
          )}
          {inSight.getVirtualItems().map(({ index }) => {
            const entry = rows[index]!
            return (
              <FileRow
                key={index}
                id={`${id}-${index}`}
                entry={entry}
                place={index}
                count={rows.length}
                top={topOf(index)}
                isSelected={selected.has(entry.name)}
                isFocused={index === at}
                isLeaving={leaving.has(entry.path)}
                isDropTarget={entry.path === dropFolder}
              />
            )
          })}
        </div>
      </ContextMenu>
      {naming && (
        <NameField
          key={naming.choice}
          browser={browser}
          naming={naming}
          top={naming.kind === 'rename' ? topOf(Math.max(0, indexOf(rows, naming.entry.name))) : padding}
          focusList={() => list.current?.focus({ preventScroll: true })}
          hasStayed={() => hasStayed(naming.choice)}
        />
      )}
    </div>
  )
}

/** Without the part that lies under the panel of transfers. */
const heightInSight = (scroller: HTMLElement) =>
  scroller.clientHeight - parseFloat(getComputedStyle(scroller).paddingBottom)

/** Scrolls by as little as it takes to show the row. A row far away comes to the middle. */
function scrollIntoSight(scroller: HTMLElement, rowTop: number) {
  const { scrollTop } = scroller
  const height = heightInSight(scroller)
  const nearest = Math.min(rowTop - padding, Math.max(scrollTop, rowTop + rowHeight + padding - height))
  scroller.scrollTop = Math.abs(nearest - scrollTop) > height ? rowTop - height / 2 : nearest
}

function NoRows({
  browser,
  isLost,
  takesDrops,
  focus,
}: {
  browser: Browser
  /** Without a session nothing can be read again, and the folder can have changed. */
  isLost: boolean
  takesDrops: boolean
  focus: () => void
}) {
  const { path, failure, entries, view, back, archive } = useStore(browser)
  const filter = view.filter.trim()
  const andFocus = (action: () => unknown) => () => {
    focus()
    action()
  }
  if (!path) return <Loading text="Reading the folder" />
  if (failure)
    return (
      <EmptyState
        icon={CircleAlert}
        title={`Could not read this ${archive ? 'archive' : 'folder'}`}
        text={failure}
        action={
          !isLost && (
            <>
              <Button onClick={andFocus(back.length > 0 ? browser.goBack : browser.goUp)}>Back</Button>
              <Button variant="primary" onClick={andFocus(browser.readAgain)}>
                Try again
              </Button>
            </>
          )
        }
      />
    )
  if (filter) return <EmptyState icon={Search} title={`Nothing matches "${filter}".`} />
  const whenEmpty = isLost ? 'This folder was empty when it was last read' : 'This folder is empty'
  return (
    <EmptyState
      icon={FolderOpen}
      title={entries.length > 0 ? 'Everything here is hidden' : whenEmpty}
      text={
        <>
          {takesDrops && <span className="block">Drop files here</span>}
          {entries.length > 0 && `Ctrl+H shows ${countOf(entries.length, 'hidden item')}`}
        </>
      }
    />
  )
}
