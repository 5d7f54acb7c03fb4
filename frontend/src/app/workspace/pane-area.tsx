import { Ellipsis, X } from 'lucide-react'
import { useState, type ComponentType } from 'react'
import { useShallow } from 'zustand/react/shallow'

import { IconButton } from '@/ui/button'
import { classes } from '@/ui/classes'
import { CutText } from '@/ui/cut-text'
import { focusHome, focusPage, keepsFocus } from '@/ui/focus'
import { Menu } from '@/ui/menu'
import { reportFailure } from '@/ui/notices'

import { EditorTab } from './editor-tab'
import { FilesTab } from '@/features/files/files-tab'
import { useKeys, useShortcuts } from '@/features/settings/shortcut-store'
import { LogMark } from '@/features/terminal/session-logs'
import { TerminalPane } from '@/features/terminal/terminal-pane'
import { Divider } from '@/features/session/divider'
import { watchDrag } from '@/features/session/drag'
import { PlacementPreview } from '@/features/session/drag-preview'
import { focusPane, passFocusOn, useFocusedPane, useKeepsFocus, usePaneFocus } from '@/features/session/focus'
import { NewTabPage } from './new-tab-page'
import {
  boxOf,
  directionalNeighbour,
  layoutRects,
  type Direction,
  type Rect,
} from '@/features/session/pane-geometry'
import { paneEntries } from '@/features/session/pane-menu'
import { paneTabIds, rootOf } from '@/features/session/pane-tree'
import { hasConnection, StatusMark, statusOf, statusWords } from '@/features/session/status-mark'
import { useSessionStore } from '@/features/session/store'
import { canBePane, closePane, splitPane, toggleBroadcast } from '@/features/session/tab-actions'
import type { Tab, TabType } from '@/features/session/types'

/** What a pane shows, by the type of its tab. */
const views: Partial<Record<TabType, ComponentType<{ tab: Tab; isFocused: boolean }>>> = {
  welcome: NewTabPage,
  ssh: TerminalPane,
  sftp: FilesTab,
  'file-editor': EditorTab,
}

/** The active tab with all its panes. */
export function PaneArea({ tab }: { tab: Tab }) {
  // Reads only the tabs of this area: the others change all the time while hosts connect.
  const tabs = useSessionStore(
    useShallow(({ state }) => Object.fromEntries(paneTabIds(tab).map(id => [id, state.tabs[id]]))),
  )
  const [ratios, setRatios] = useState<Record<string, number>>({})
  const focused = tabs[useFocusedPane(tab)] ?? tab
  const { panes, splits } = layoutRects(rootOf(tab), ratios)

  usePaneFocus(tab, focused.id)
  useShortcuts(
    !canBePane(focused)
      ? {}
      : {
          splitRight: () => splitPane(focused, 'row'),
          splitDown: () => splitPane(focused, 'column'),
          focusPane: key => {
            const next = directionalNeighbour(panes, focused.id, key.toLowerCase() as Direction)
            if (next) focusPane(next)
          },
          broadcast: () => toggleBroadcast(focused),
        },
  )

  const moveDivider = (splitId: string, ratio: number) =>
    setRatios(ratios => ({ ...ratios, [splitId]: ratio }))
  const dropDivider = async (splitId: string, ratio: number) => {
    moveDivider(splitId, ratio)
    await useSessionStore
      .getState()
      .setPaneRatio(tab.id, splitId, ratio)
      .catch(reportFailure('Could not move the divider'))
    // The saved ratio counts again, unless the divider has been moved on meanwhile.
    setRatios(ratios => {
      const { [splitId]: own, ...others } = ratios
      return own === ratio ? others : ratios
    })
  }

  return (
    <div
      data-pane-area
      {...focusHome}
      tabIndex={-1}
      onFocus={event => event.target === event.currentTarget && passFocusOn()}
      className="relative min-h-0 grow outline-none"
    >
      {Object.entries(panes).map(
        ([id, rect]) =>
          tabs[id] && (
            <Pane
              key={id}
              pane={tabs[id]}
              rect={rect}
              hasHeader={tab.panes !== null}
              isFocused={id === focused.id}
            />
          ),
      )}
      {splits.map(rect => (
        <Divider
          key={rect.id}
          rect={rect}
          onMove={ratio => moveDivider(rect.id, ratio)}
          onDrop={ratio => void dropDivider(rect.id, ratio)}
        />
      ))}
      <PlacementPreview tab={tab} />
    </div>
  )
}

function Pane({
  pane,
  rect,
  hasHeader,
  isFocused,
}: {
  pane: Tab
  rect: Rect
  hasHeader: boolean
  isFocused: boolean
}) {
  const View = views[pane.type]
  // Moving an element in the document takes the focus from it, so the pane gets it back here.
  useKeepsFocus(isFocused, [pane.type, pane.status, rect.x, rect.y])
  return (
    <section
      aria-label={pane.title}
      data-focused-pane={isFocused ? pane.id : undefined}
      // A press that leaves the focus where it was leaves the keyboard to that pane, too.
      onMouseDown={event => event.defaultPrevented || focusPane(pane.id)}
      onFocus={() => focusPane(pane.id)}
      style={boxOf(rect)}
      className="absolute flex flex-col overflow-hidden"
    >
      {hasHeader && <PaneHeader pane={pane} isFocused={isFocused} />}
      {/* Without basis-0, here and around the terminal, the web view tries the height of the content before that of the
          pane. It then draws whole panes anew for each typed character that two of them show at once. */}
      <div className="flex min-h-0 grow basis-0 overflow-y-auto">
        {View && <View tab={pane} isFocused={isFocused} />}
      </div>
    </section>
  )
}

function PaneHeader({ pane, isFocused }: { pane: Tab; isFocused: boolean }) {
  const closeKeys = useKeys('close')
  return (
    <header
      className={classes(
        'flex h-7 shrink-0 items-center border-b border-border pr-1 text-sm',
        isFocused ? 'shadow-[inset_0_2px_var(--primary)]' : 'text-muted-foreground',
      )}
    >
      <div
        onPointerDown={event => watchDrag(event, { paneTabId: pane.id }, pane.title)}
        onMouseDown={event => {
          event.preventDefault() // the pane's content gets the focus, not the header
          focusPane(pane.id)
        }}
        className="flex h-full min-w-0 grow cursor-grab items-center gap-2 pl-2"
      >
        {hasConnection(pane) && <StatusMark status={statusOf(pane)} />}
        <CutText className={classes(isFocused && 'font-medium')}>{pane.title}</CutText>
        {hasConnection(pane) && pane.status !== 'connected' && (
          <span className="text-muted-foreground">{statusWords[statusOf(pane)]}</span>
        )}
        <LogMark sessionId={pane.sshSessionId} />
      </div>
      <Menu
        trigger={<IconButton label="More" icon={Ellipsis} className="size-6!" />}
        entries={() => paneEntries(pane)}
        onClosed={focusPage}
      />
      <IconButton
        label="Close pane"
        shortcut={closeKeys}
        icon={X}
        className="size-6!"
        {...keepsFocus}
        onClick={() => closePane(pane)}
      />
    </header>
  )
}
