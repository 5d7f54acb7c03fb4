import { Plus } from 'lucide-react'
import { useRef, type KeyboardEvent } from 'react'
import { useShallow } from 'zustand/react/shallow'

import { IconButton } from '@/ui/button'
import { useOverflow } from '@/ui/use-overflow'

import { useKeys } from '@/features/settings/shortcut-store'
import { DragLayer } from '@/features/session/drag-preview'
import { useSessionStore } from '@/features/session/store'
import { newTab } from '@/features/session/tab-actions'
import { TabButton } from './tab-button'
import { TabFinder } from './tab-finder'
import { useWindowBounds } from '@/features/session/window-bounds'

/** The tabs of this window. The empty places beside them move it. */
export function TabBar({
  windowId,
  hideNewTab,
  detachedMode,
}: {
  windowId: string | null
  hideNewTab?: boolean
  detachedMode?: boolean
}) {
  const tabs = useSessionStore(useShallow(store => store.getWindowTabs(windowId)))
  const activeId = useSessionStore(store => store.getWindow(windowId)?.activeTabId ?? null)
  const newTabKeys = useKeys('newTab')
  const strip = useRef<HTMLDivElement>(null)
  const list = useRef<HTMLDivElement>(null)
  const isFull = useOverflow(list, tabs.length)
  useWindowBounds(strip, windowId, tabs.map(({ id }) => id).join())
  return (
    <div ref={strip} data-drag-region data-tab-strip className="flex h-full items-center gap-1 pr-8">
      <div
        ref={list}
        role="tablist"
        aria-label={detachedMode ? 'Tabs of this window' : 'Tabs'}
        data-drag-region
        data-native-wheel
        onKeyDown={moveFocus}
        onWheel={event => (event.currentTarget.scrollLeft += event.deltaY)}
        className="flex min-w-0 gap-1 overflow-x-auto [scrollbar-width:none] empty:hidden"
      >
        {tabs.map((tab, i) => (
          <TabButton
            key={tab.id}
            tab={tab}
            isActive={tab.id === activeId}
            takesTabKey={activeId ? tab.id === activeId : i === 0}
          />
        ))}
      </div>
      <TabFinder tabs={tabs} isNeeded={isFull} />
      {!hideNewTab && <IconButton label="New tab" shortcut={newTabKeys} icon={Plus} onClick={newTab} />}
      <DragLayer />
    </div>
  )
}

/** The arrows move only the focus: a tab that opened would take it away from the strip. */
function moveFocus(event: KeyboardEvent<HTMLElement>) {
  const tabs = [...event.currentTarget.querySelectorAll<HTMLElement>('[role=tab]')]
  const at = tabs.indexOf(event.target as HTMLElement)
  const to = { ArrowLeft: at - 1, ArrowRight: (at + 1) % tabs.length, Home: 0, End: -1 }[event.key]
  if (at < 0 || to === undefined) return
  event.preventDefault()
  tabs.at(to)?.focus()
}
