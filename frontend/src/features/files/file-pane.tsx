import { Ellipsis } from 'lucide-react'
import { lazy, Suspense, useEffect, useRef, useState, type KeyboardEvent, type ReactNode } from 'react'
import { useStore } from 'zustand'

import { IconButton } from '@/ui/button'
import { isDialogOpen } from '@/ui/focus'
import { Menu } from '@/ui/menu'
import { SearchField } from '@/ui/search-field'
import { Spinner } from '@/ui/spinner'
import { useAfter } from '@/ui/use-after'

import { useCopies } from '../programs/copies'
import { getSession, type FileSession } from '../sftp/store'
import { edit, isTooLargeToEdit } from './actions'
import type { Browser } from './browser'
import { commandFor, folderCommands, type Pane, type Question } from './commands'
import { DeleteDialog } from './delete-dialog'
import { dropZone, useDrag } from './drag'
import { DragLabel } from './drag-label'
import { FileList } from './file-list'
import { ColumnTitles } from './file-row'
import { handle, once, pressedKeys } from './keys'
import { PaneFoot } from './pane-foot'
import { PathBar } from './path-bar'
import { PermissionsDialog } from './permissions-dialog'
import { elevate } from './privilege'
import { PrivilegeButton } from './privilege-button'

const CopiesDialog = lazy(() => import('../programs/copies-dialog'))
const ElevationDialog = lazy(() => import('./elevation-dialog'))
const NewArchiveDialog = lazy(() => import('./new-archive-dialog'))
const OpenWithDialog = lazy(() => import('../programs/open-with-dialog'))

interface Props {
  browser: Browser
  other: Browser | undefined
  title: ReactNode
  /** Only on a server's side. */
  session?: FileSession
  /** Stands between the path and the rows. */
  band?: ReactNode
  /** While the session is lost, Enter and F5 call this. */
  onReconnect?: () => void
  toOtherSide: () => void
}

/** One side's files, the same for this computer and for a server. */
export function FilePane({ browser, other, title, session, band, onReconnect, toOtherSide }: Props) {
  const { side, path, wanted, view, leaving } = useStore(browser)
  const isDropTarget = useDrag(
    ({ target }) => target?.browser === browser && (target.folder ?? path) === path,
  )
  // Draws the pane again when a file is opened or closed in another program: the folder's menu lists such files.
  useCopies(({ copies }) => Object.keys(copies).length)
  const [question, ask] = useState<Question>()
  const body = useRef<HTMLDivElement>(null)
  const pathField = useRef<HTMLInputElement>(null)
  const filterField = useRef<HTMLInputElement>(null)
  const pane: Pane = { browser, other, ask }

  /**
   * Gives the keyboard to the list, or to the name that is being typed in it. Does nothing while a dialog is open: a
   * menu calls this when it closes, and its item may have opened one.
   */
  const focus = () => {
    if (isDialogOpen()) return
    const find = (selector: string) => body.current?.querySelector<HTMLElement>(selector)
    const target = find('input:read-write') ?? find('[role=listbox]')
    target?.focus({ preventScroll: true })
  }

  const hasAsked = useRef(false)
  useEffect(() => {
    if (hasAsked.current && !question) focus()
    hasAsked.current = question !== undefined
  }, [question])

  function keyDown(event: KeyboardEvent) {
    // React also reports keys that are pressed in this pane's menus, which lie elsewhere in the document.
    if (!event.currentTarget.contains(event.target as Node)) return
    const keys = pressedKeys(event)
    if (keys === 'Ctrl+V' && event.target instanceof HTMLInputElement) return // it is for text there
    const own: Record<string, (() => void) | undefined> = {
      'Ctrl+L': () => selectAllOf(pathField.current),
      'Ctrl+F': () => selectAllOf(filterField.current),
      'Alt+Left': browser.goBack,
      'Alt+Right': browser.goForward,
      'Alt+Up': browser.goUp,
      F5: onReconnect,
    }
    const go = own[keys]
    const waitsFor = keys === 'Ctrl+F' ? browser.arrival : undefined // every folder begins with an empty filter
    handle(
      event,
      go ? () => browser.inTurn(go, waitsFor) : once(event, commandFor(folderCommands(pane), keys)),
    )
  }

  return (
    <section
      aria-label={`Side of ${side.name}`}
      className="group/enter @container relative flex size-full flex-col"
      onKeyDown={keyDown}
      {...dropZone(browser)}
    >
      {session?.info.privilegeMode === 'elevated' && (
        <div className="absolute inset-x-0 top-0 h-0.5 bg-warning" />
      )}
      <header className="flex h-12 shrink-0 items-center gap-1 pr-3 pl-3">
        <h2 className="flex min-w-0 grow items-center gap-2 font-semibold">
          {title}
          {session && <PrivilegeButton pane={pane} session={session} focusList={focus} />}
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
          entries={folderCommands(pane)}
          onClosed={focus}
        />
      </header>
      <PathBar browser={browser} field={pathField} focusList={focus} />
      {band}
      <div ref={body} className="relative flex min-h-0 grow flex-col">
        <ColumnTitles browser={browser} />
        <FileList
          pane={pane}
          label={`Files on ${side.name}`}
          focus={focus}
          onReconnect={onReconnect}
          onTab={toOtherSide}
        />
        {isDropTarget && (
          <div className="pointer-events-none absolute inset-0 border-2 border-primary bg-primary/5" />
        )}
      </div>
      <PaneFoot pane={pane} focusList={focus} />
      <DragLabel source={browser} />
      <Suspense>
        {question && <Asked question={question} pane={pane} onClose={() => ask(undefined)} />}
      </Suspense>
    </section>
  )
}

function selectAllOf(field: HTMLInputElement | null) {
  field?.focus()
  field?.select()
}

const LateSpinner = () => useAfter(200) && <Spinner size={14} />

function Asked({ question, pane, onClose }: { question: Question; pane: Pane; onClose: () => void }) {
  const { browser } = pane
  const { side } = browser.getState()
  const sessionId = side.sessionId!
  switch (question.kind) {
    case 'delete':
      return <DeleteDialog browser={browser} entries={question.entries} onClose={onClose} />
    case 'permissions':
      return <PermissionsDialog browser={browser} entries={question.entries} onClose={onClose} />
    case 'archive':
      return <NewArchiveDialog browser={browser} entries={question.entries} onClose={onClose} />
    case 'password':
      return (
        <ElevationDialog
          asker={question.asker}
          hostName={side.name}
          username={getSession(sessionId)?.info.username}
          elevate={password => elevate(browser, password)}
          onClose={onClose}
        />
      )
    case 'copies':
      return <CopiesDialog sessionId={sessionId} onClose={onClose} />
    case 'program': {
      const { entry, saved } = question
      const isTooLarge = isTooLargeToEdit(entry)
      return (
        <OpenWithDialog
          sessionId={sessionId}
          path={entry.path}
          saved={saved}
          note={isTooLarge && 'It is too large for the built-in editor, which opens up to 5 MB.'}
          onBuiltIn={isTooLarge ? undefined : () => edit(pane, entry)}
          onClose={onClose}
        />
      )
    }
  }
}
