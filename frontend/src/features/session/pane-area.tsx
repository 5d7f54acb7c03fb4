import { EllipsisVertical, Maximize2, Radio, X } from 'lucide-react'
import { useEffect, useRef, useState, type PointerEvent } from 'react'
import { create } from 'zustand'

import { callCommand } from '@/bridge'
import { IconButton } from '@/ui/button'
import { classes } from '@/ui/classes'
import { Menu } from '@/ui/menu'
import { reportFailure } from '@/ui/notices'

import { useHosts } from '../hosts/store'
import { useShortcuts } from '../settings/shortcut-store'
import { connect, tabFor } from '../terminal/connect'
import { knownScreen } from '../terminal/screen'
import { TerminalPane } from '../terminal/terminal-pane'
import { NewTabPage } from './new-tab-page'
import { directionalNeighbour, layoutRects, type Direction, type SplitRect } from './pane-geometry'
import { clampRatio, leavesOf, paneTabIds, rootOf } from './pane-tree'
import { useSessionStore } from './store'
import { closePane } from './tab-actions'
import type { Orientation, Tab } from './types'

/** The pane that has the keyboard, by the tab that holds it. */
const useFocusedPanes = create<{ panes: Record<string, string> }>(() => ({ panes: {} }))

const focusPane = (tabId: string, paneId: string) =>
  useFocusedPanes.setState(({ panes }) => ({ panes: { ...panes, [tabId]: paneId } }))

const percent = (part: number) => `${part * 100}%`

/** The active tab with all its panes. */
export function PaneArea({ tab }: { tab: Tab }) {
  const tabs = useSessionStore(({ state }) => state.tabs)
  const [ratios, setRatios] = useState<Record<string, number>>({})
  const area = useRef<HTMLDivElement>(null)
  const root = rootOf(tab)
  const ids = leavesOf(root)
  const chosen = useFocusedPanes(({ panes }) => panes[tab.id])
  const focused = chosen && ids.includes(chosen) ? chosen : ids[0]!
  const { panes, splits } = layoutRects(root, ratios)
  const isBroadcasting = tab.panes?.broadcast === true

  const screen = () => knownScreen(tabs[focused]?.sshSessionId ?? '')

  useBroadcast(tab, isBroadcasting)
  useShortcuts({
    close: () => tabs[focused] && closePane(tabs[focused]),
    splitRight: () => split(tab, tabs[focused], 'row'),
    splitDown: () => split(tab, tabs[focused], 'column'),
    focusPane: key => {
      const next = directionalNeighbour(panes, focused, key.toLowerCase() as Direction)
      if (next) focusPane(tab.id, next)
    },
    copy: () => {
      const text = screen()?.selection()
      if (!text) return false
      void callCommand('plugin:clipboard-manager|write_text', { text }).catch(
        reportFailure('Could not copy to the clipboard'),
      )
    },
    paste: () => {
      const target = screen()
      if (!target) return false
      void callCommand('plugin:clipboard-manager|read_text')
        .then(text => text && target.paste(text))
        .catch(reportFailure('Could not use the clipboard'))
    },
    ...(ids.length > 1 && { broadcast: () => toggleBroadcast(tab) }),
  })

  return (
    <div ref={area} className="relative min-h-0 grow">
      {ids.map(id => {
        const pane = tabs[id]
        const rect = panes[id]
        if (!pane || !rect) return null
        const isFocused = id === focused
        return (
          <section
            key={id}
            aria-label={pane.title}
            onMouseDownCapture={() => focusPane(tab.id, id)}
            style={{
              left: percent(rect.x),
              top: percent(rect.y),
              width: percent(rect.width),
              height: percent(rect.height),
            }}
            className="absolute flex flex-col overflow-hidden"
          >
            {ids.length > 1 && <PaneHeader tab={tab} pane={pane} isFocused={isFocused} />}
            {isBroadcasting && pane.type === 'ssh' && (
              <div className="flex h-7 shrink-0 items-center gap-2 bg-warning px-3 text-sm text-warning-foreground">
                <Radio size={14} aria-hidden />
                <span className="grow truncate">What you type goes to all panes</span>
                <button type="button" className="font-medium underline" onClick={() => toggleBroadcast(tab)}>
                  Stop
                </button>
              </div>
            )}
            <div className="flex min-h-0 grow">
              {pane.type === 'welcome' ? (
                <NewTabPage tab={pane} isFocused={isFocused} />
              ) : (
                <TerminalPane tab={pane} isFocused={isFocused} />
              )}
            </div>
          </section>
        )
      })}
      {splits.map(rect => (
        <Divider
          key={rect.id}
          rect={rect}
          area={area}
          onMove={ratio => setRatios(ratios => ({ ...ratios, [rect.id]: ratio }))}
          onDrop={ratio =>
            void useSessionStore
              .getState()
              .setPaneRatio(tab.id, rect.id, ratio)
              .catch(reportFailure('Could not move the divider'))
              .finally(() => setRatios(({ [rect.id]: _, ...rest }) => rest))
          }
        />
      ))}
    </div>
  )
}

function PaneHeader({ tab, pane, isFocused }: { tab: Tab; pane: Tab; isFocused: boolean }) {
  const { movePaneToTab } = useSessionStore.getState()
  return (
    <header
      className={classes(
        'flex h-7 shrink-0 items-center gap-1 border-t-2 border-b border-b-border pr-1 pl-3 text-sm',
        isFocused ? 'border-t-primary' : 'border-t-transparent text-muted-foreground',
      )}
    >
      <bdi className="grow truncate">{pane.title}</bdi>
      <Menu
        trigger={<IconButton label="More" icon={EllipsisVertical} className="h-6 w-6" />}
        entries={[
          {
            label: 'Make it a tab',
            icon: Maximize2,
            onSelect: () => void movePaneToTab(pane.id, null).catch(reportFailure('Could not move the pane')),
          },
          { label: 'Broadcast input to all panes', icon: Radio, onSelect: () => toggleBroadcast(tab) },
        ]}
      />
      <IconButton label="Close pane" icon={X} className="h-6 w-6" onClick={() => closePane(pane)} />
    </header>
  )
}

const toggleBroadcast = (tab: Tab) =>
  void useSessionStore
    .getState()
    .setPaneBroadcast(tab.id, !tab.panes?.broadcast)
    .catch(reportFailure('Could not change the broadcast'))

/** What is typed into one pane reaches all of them, each through its own queue. */
function useBroadcast(tab: Tab, isOn: boolean) {
  const ids = paneTabIds(tab).join()
  useEffect(() => {
    if (!isOn) return
    const { getTab } = useSessionStore.getState()
    const screens = ids.split(',').flatMap(id => knownScreen(getTab(id)?.sshSessionId ?? '') ?? [])
    for (const screen of screens)
      screen.audience = text => {
        for (const other of screens) other.type(text)
      }
    return () => {
      for (const screen of screens) screen.audience = text => screen.type(text)
    }
  }, [ids, isOn])
}

/** A second terminal of the same host beside the first; beside a new tab another new one. */
function split(tab: Tab, pane: Tab | undefined, orientation: Orientation) {
  if (!pane) return
  const host = pane.hostId ? useHosts.getState().hosts.get(pane.hostId) : undefined
  const added = host
    ? tabFor(host)
    : { title: 'New tab', type: 'welcome' as const, status: 'connected' as const }
  void useSessionStore
    .getState()
    .splitPane(pane.id, orientation, added)
    .then(created => {
      focusPane(tab.id, created.id)
      return host && connect(created.id, host)
    })
    .catch(reportFailure('Could not split the pane'))
}

function Divider({
  rect,
  area,
  onMove,
  onDrop,
}: {
  rect: SplitRect
  area: React.RefObject<HTMLDivElement | null>
  onMove: (ratio: number) => void
  onDrop: (ratio: number) => void
}) {
  const isRow = rect.orientation === 'row'
  const ratioAt = (event: PointerEvent) => {
    const box = area.current!.getBoundingClientRect()
    const at = isRow ? (event.clientX - box.left) / box.width : (event.clientY - box.top) / box.height
    return clampRatio((at - (isRow ? rect.x : rect.y)) / (isRow ? rect.width : rect.height))
  }
  const place = isRow
    ? { left: percent(rect.x + rect.width * rect.ratio), top: percent(rect.y), height: percent(rect.height) }
    : { left: percent(rect.x), top: percent(rect.y + rect.height * rect.ratio), width: percent(rect.width) }
  return (
    <div
      role="separator"
      aria-orientation={isRow ? 'vertical' : 'horizontal'}
      style={place}
      onPointerDown={event => event.currentTarget.setPointerCapture(event.pointerId)}
      onPointerMove={event => {
        if (event.currentTarget.hasPointerCapture(event.pointerId)) onMove(ratioAt(event))
      }}
      onPointerUp={event => onDrop(ratioAt(event))}
      className={classes(
        'absolute z-10 grid place-items-center',
        isRow ? 'w-2 -translate-x-1/2 cursor-col-resize' : 'h-2 -translate-y-1/2 cursor-row-resize',
      )}
    >
      <div className={classes('bg-border', isRow ? 'h-full w-px' : 'h-px w-full')} />
    </div>
  )
}
