import { Columns2, FileText, FolderOpen, PanelsTopLeft, Pencil, Search, X } from 'lucide-react'
import { memo, useRef, useState, type KeyboardEvent } from 'react'

import { classes } from '@/ui/classes'
import { CutText } from '@/ui/cut-text'
import { EditMenuRegion, hasEditMenu } from '@/ui/edit-menu'
import { focusPage } from '@/ui/focus'
import { ContextMenu, type MenuEntries } from '@/ui/menu'
import { reportFailure } from '@/ui/notices'
import { useInSight } from '@/ui/use-in-sight'

import { UnsavedDot } from '@/features/editor/editor'
import { useFileEditorStore } from '@/features/editor/store'
import { HostIcon } from '@/features/hosts/host-icon'
import { osOfIcon } from '@/features/hosts/icon-id'
import { useHosts } from '@/features/hosts/store'
import { LogMark } from '@/features/terminal/session-logs'
import { useDrag, watchDrag } from '@/features/session/drag'
import { useFocusedPane } from '@/features/session/focus'
import { moveEntries } from '@/features/session/move-menu'
import { layoutEntries } from '@/features/session/pane-menu'
import { idOf, paneTabIds } from '@/features/session/pane-tree'
import { StatusMark, useTabStatus } from '@/features/session/status-mark'
import { useSessionStore } from '@/features/session/store'
import {
  activateTab,
  askToCloseTabs,
  closeOtherTabs,
  closeTabsToLeft,
  closeTabsToRight,
} from '@/features/session/tab-actions'
import type { Tab } from '@/features/session/types'

/**
 * A tab of the strip. If it has panes, it shows the title of the focused one, unless the tab has a name.
 */
export const TabButton = memo(function TabButton({
  tab,
  isActive,
  takesTabKey,
}: {
  tab: Tab
  isActive: boolean
  takesTabKey: boolean
}) {
  const paneId = useFocusedPane(tab)
  const pane = useSessionStore(store => store.getTab(paneId)) ?? tab
  const isDragged = useDrag(
    ({ drag }) => drag !== undefined && 'tab' in drag.dragged && idOf(drag.dragged) === tab.id,
  )
  const [isRenaming, setRenaming] = useState(false)
  const wantsName = useRef(false)
  const button = useRef<HTMLDivElement>(null)
  const panes = paneTabIds(tab).length
  const title = tab.panes?.name ?? pane.title
  const status = useTabStatus(tab)
  const isUnsaved = useFileEditorStore(({ files }) => files[tab.id]?.isDirty)
  const notes = [panes > 1 && `${panes} panes`, status?.words, isUnsaved && 'unsaved']

  useInSight(button, isActive)

  const open = () => (isActive ? focusPage() : activateTab(tab.id))
  const keyDown = (event: KeyboardEvent) => {
    const actions: Record<string, () => void> = {
      Enter: open,
      ' ': open,
      F2: () => setRenaming(true),
      Delete: () => askToCloseTabs([tab]),
    }
    if (event.target !== event.currentTarget || !actions[event.key]) return
    event.preventDefault()
    actions[event.key]!()
  }
  // The field for the name may only appear once the menu has given up the focus.
  const menuClosed = () => {
    if (wantsName.current) setRenaming(true)
    else focusPage()
    wantsName.current = false
  }

  return (
    <ContextMenu
      onClosed={menuClosed}
      entries={() => [
        { label: 'Rename', icon: Pencil, shortcut: 'F2', onSelect: () => (wantsName.current = true) },
        ...(isActive ? layoutEntries(pane) : []),
        'line',
        ...moveEntries({ tab }, isActive && !tab.panes),
        'line',
        ...closeEntries(tab),
      ]}
    >
      <div
        ref={button}
        role="tab"
        data-tab-id={tab.id}
        tabIndex={takesTabKey ? 0 : -1}
        aria-selected={isActive}
        aria-label={[title, ...notes].filter(Boolean).join(', ')}
        onPointerDown={event => !isRenaming && watchDrag(event, { tab }, title)}
        // A click on a tab doesn't take the focus from the terminal.
        onMouseDown={event => !isRenaming && event.preventDefault()}
        onMouseUp={event => {
          if (event.button !== 1) return
          event.preventDefault() // the web view would paste the selection
          askToCloseTabs([tab])
        }}
        onClick={() => !isRenaming && open()}
        onDoubleClick={() => setRenaming(true)}
        onKeyDown={keyDown}
        className={classes(
          'group/tab @container h-8 w-45 min-w-32 rounded-md -outline-offset-2 hover:text-accent-foreground',
          isActive ? 'bg-accent text-accent-foreground' : 'text-muted-foreground hover:bg-accent/60',
          isRenaming && 'shrink-0',
          isDragged && 'opacity-50',
        )}
      >
        <div className="flex h-full items-center gap-1.5 px-2">
          <TabIcon tab={pane} />
          {isRenaming ? (
            <NameField tab={tab} title={title} onDone={() => setRenaming(false)} />
          ) : (
            <span className="flex min-w-0 items-center">
              <CutText inParts>{title}</CutText>
              {panes > 1 && (
                <span className="ml-1.5 flex shrink-0 items-center gap-0.5 text-sm tabular-nums @max-[150px]:hidden">
                  <Columns2 size={12} aria-hidden />
                  {panes}
                </span>
              )}
            </span>
          )}
          {panes === 1 && <LogMark sessionId={pane.sshSessionId} />}
          {status && <StatusMark status={status.status} />}
          {isUnsaved && <UnsavedDot />}
          <button
            type="button"
            tabIndex={-1}
            aria-label={`Close ${title}`}
            onPointerDown={event => event.stopPropagation()}
            onClick={event => {
              event.stopPropagation()
              askToCloseTabs([tab])
            }}
            className={classes(
              '-mr-0.5 ml-auto shrink-0 rounded-sm p-0.5 group-hover/tab:opacity-100 hover:bg-background/40',
              !isActive && 'opacity-0',
            )}
          >
            <X size={14} aria-hidden />
          </button>
        </div>
      </div>
    </ContextMenu>
  )
})

export function TabIcon({ tab }: { tab: Tab }) {
  const os = useHosts(({ hosts }) => (tab.hostId ? hosts.get(tab.hostId)?.os : undefined))
  if (tab.type === 'ssh') return <HostIcon os={os ?? osOfIcon(tab.metadata.hostIcon)} size={14} />
  if (tab.type === 'sftp') return <FolderOpen size={14} className="shrink-0" aria-hidden />
  if (tab.type === 'file-editor') return <FileText size={14} className="shrink-0" aria-hidden />
  if (tab.type === 'page') return <PanelsTopLeft size={14} className="shrink-0" aria-hidden />
  return <Search size={14} className="shrink-0" aria-hidden />
}

function closeEntries(tab: Tab): MenuEntries {
  const ids = useSessionStore.getState().getCurrentWindow()?.tabIds ?? []
  const at = ids.indexOf(tab.id)
  const closing = (label: string, offered: boolean, onSelect: () => void) =>
    offered && { label, icon: X, onSelect }
  return [
    closing('Close', true, () => askToCloseTabs([tab])),
    closing('Close other tabs', ids.length > 1, () => closeOtherTabs(tab.id)),
    closing('Close tabs to the left', at > 0, () => closeTabsToLeft(tab.id)),
    closing('Close tabs to the right', at < ids.length - 1, () => closeTabsToRight(tab.id)),
  ]
}

function NameField({ tab, title, onDone }: { tab: Tab; title: string; onDone: () => void }) {
  const isDropped = useRef(false)
  const rename = async ({ value, defaultValue }: HTMLInputElement) => {
    const { setPaneName, updateTab } = useSessionStore.getState()
    // The field may show a shortened title, so a text that nobody has edited isn't saved.
    if (isDropped.current || value === defaultValue) return
    const name = value.trim()
    if (tab.panes) await setPaneName(tab.id, name || null)
    else if (name) await updateTab(tab.id, { title: name })
  }
  return (
    <EditMenuRegion>
      <input
        autoFocus
        aria-label="Name of the tab"
        defaultValue={title}
        spellCheck={false}
        onFocus={event => event.target.select()}
        onBlur={event => {
          if (hasEditMenu(event.target)) return
          onDone()
          void rename(event.target).catch(reportFailure('Could not rename the tab'))
        }}
        onKeyDown={event => {
          if (event.key !== 'Enter' && event.key !== 'Escape') return
          event.preventDefault()
          isDropped.current = event.key === 'Escape'
          event.currentTarget.closest<HTMLElement>('[role=tab]')?.focus()
          focusPage()
        }}
        className="w-0 grow bg-transparent outline-none"
      />
    </EditMenuRegion>
  )
}
