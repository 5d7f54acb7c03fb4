import { Plus, X } from 'lucide-react'
import { useEffect, useRef, useState } from 'react'
import { useShallow } from 'zustand/react/shallow'

import { IconButton } from '@/ui/button'
import { classes } from '@/ui/classes'
import { ContextMenu } from '@/ui/menu'
import { reportFailure } from '@/ui/notices'

import { HostIcon } from '../hosts/host-icon'
import { useHosts } from '../hosts/store'
import { useKeys } from '../settings/shortcut-store'
import { paneTabIds } from './pane-tree'
import { useSessionStore } from './store'
import { closeTabs, newTab } from './tab-actions'
import type { Tab } from './types'

/** The tabs of this window. The empty places between them move it. */
export function TabBar({ windowId, hideNewTab }: { windowId: string | null; hideNewTab?: boolean }) {
  const tabs = useSessionStore(useShallow(store => store.getWindowTabs(windowId)))
  const activeId = useSessionStore(store => store.getWindow(windowId)?.activeTabId ?? null)
  const newTabKeys = useKeys('newTab')
  const dragged = useRef<string>(null)
  return (
    <div data-drag-region className="flex h-full items-center gap-1 overflow-hidden">
      <div role="tablist" aria-label="Tabs" className="contents">
        {tabs.map((tab, i) => (
          <TabButton
            key={tab.id}
            tab={tab}
            isActive={tab.id === activeId}
            onDragStart={() => (dragged.current = tab.id)}
            onDrop={() => {
              if (dragged.current && dragged.current !== tab.id)
                void useSessionStore
                  .getState()
                  .reorderTab(dragged.current, i)
                  .catch(reportFailure('Could not move the tab'))
            }}
          />
        ))}
      </div>
      {!hideNewTab && (
        <IconButton
          label="New tab"
          shortcut={newTabKeys}
          icon={Plus}
          onClick={() => newTab()}
          className="shrink-0"
        />
      )}
    </div>
  )
}

const marks = {
  connecting: 'bg-warning-mark animate-pulse',
  connected: 'bg-success-mark',
  disconnected: 'border border-muted-foreground',
  error: 'bg-destructive-mark rounded-none rotate-45',
}

const words = { connecting: 'connecting', connected: 'connected', disconnected: 'ended', error: 'failed' }

function TabButton({
  tab,
  isActive,
  onDragStart,
  onDrop,
}: {
  tab: Tab
  isActive: boolean
  onDragStart: () => void
  onDrop: () => void
}) {
  const os = useHosts(({ hosts }) => (tab.hostId ? hosts.get(tab.hostId)?.os : undefined))
  const [isRenaming, setRenaming] = useState(false)
  const button = useRef<HTMLDivElement>(null)
  const panes = paneTabIds(tab).length
  const title = tab.panes?.name ?? tab.title
  const { setActiveTab, updateTab, setPaneName, closeOtherTabs, closeTabsToRight } =
    useSessionStore.getState()

  useEffect(() => {
    if (isActive) button.current?.scrollIntoView({ block: 'nearest', inline: 'nearest' })
  }, [isActive])

  const rename = (name: string) => {
    setRenaming(false)
    if (!name.trim() || name === title) return
    void (tab.panes ? setPaneName(tab.id, name) : updateTab(tab.id, { title: name.trim() })).catch(
      reportFailure('Could not rename the tab'),
    )
  }

  return (
    <ContextMenu
      entries={[
        { label: 'Rename', shortcut: 'F2', onSelect: () => setRenaming(true) },
        'line',
        { label: 'Close', onSelect: () => closeTabs([tab]) },
        { label: 'Close other tabs', onSelect: () => void closeOtherTabs(tab.id) },
        { label: 'Close tabs to the right', onSelect: () => void closeTabsToRight(tab.id) },
      ]}
    >
      <div
        ref={button}
        role="tab"
        tabIndex={isActive ? 0 : -1}
        aria-selected={isActive}
        aria-label={`${title}, ${words[tab.status]}`}
        draggable={!isRenaming}
        onDragStart={onDragStart}
        onDragOver={event => event.preventDefault()}
        onDrop={onDrop}
        onMouseDown={event => {
          if (event.button === 0 && !isActive)
            void setActiveTab(tab.id).catch(reportFailure('Could not open the tab'))
        }}
        onAuxClick={event => {
          if (event.button === 1) closeTabs([tab])
        }}
        onDoubleClick={() => setRenaming(true)}
        onKeyDown={event => {
          if (event.key === 'F2') setRenaming(true)
        }}
        className={classes(
          'group/tab flex h-8 max-w-55 min-w-14 shrink basis-45 items-center gap-2 rounded-md px-2.5 text-muted-foreground hover:bg-accent/60 hover:text-accent-foreground',
          isActive && 'bg-accent text-accent-foreground',
        )}
      >
        {tab.type === 'ssh' ? <HostIcon os={os} size={14} /> : <Plus size={14} aria-hidden />}
        {isRenaming ? (
          <input
            autoFocus
            aria-label="Name of the tab"
            defaultValue={title}
            onFocus={event => event.target.select()}
            onBlur={event => rename(event.target.value)}
            onKeyDown={event => {
              event.stopPropagation()
              if (event.key === 'Enter') rename(event.currentTarget.value)
              if (event.key === 'Escape') setRenaming(false)
            }}
            className="min-w-0 grow bg-transparent outline-none"
          />
        ) : (
          <bdi className="grow truncate">{title}</bdi>
        )}
        {panes > 1 && <span className="text-xs tabular-nums">{panes}</span>}
        {tab.type === 'ssh' && (
          <span
            className={classes('size-1.5 shrink-0 rounded-full group-hover/tab:hidden', marks[tab.status])}
          />
        )}
        <button
          type="button"
          tabIndex={-1}
          aria-label={`Close ${title}`}
          onMouseDown={event => event.stopPropagation()}
          onClick={() => closeTabs([tab])}
          className="-mr-1 hidden shrink-0 rounded-sm p-0.5 group-hover/tab:block hover:bg-background/40"
        >
          <X size={14} aria-hidden />
        </button>
      </div>
    </ContextMenu>
  )
}
