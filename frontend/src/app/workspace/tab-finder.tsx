import { ChevronDown, Search } from 'lucide-react'
import { useState } from 'react'

import { IconButton } from '@/ui/button'
import { CutText } from '@/ui/cut-text'
import { EmptyState } from '@/ui/empty-state'
import { Finder } from '@/ui/finder'
import { focusPage } from '@/ui/focus'
import { Popover } from '@/ui/popover'

import { wordsOf } from '@/features/hosts/search'
import { useFocusedPane } from '@/features/session/focus'
import { StatusMark, useTabStatus } from '@/features/session/status-mark'
import { useSessionStore } from '@/features/session/store'
import { activateTab, panesOf } from '@/features/session/tab-actions'
import type { Tab } from '@/features/session/types'
import { useKeys, useShortcuts } from '@/features/settings/shortcut-store'
import { TabIcon } from './tab-button'

const mostRows = 12

/** A searchable list of the tabs. Its button stands there while the strip doesn't show all of them. */
export function TabFinder({ tabs, isNeeded }: { tabs: readonly Tab[]; isNeeded: boolean }) {
  const [isOpen, setOpen] = useState(false)
  const keys = useKeys('findTab')
  useShortcuts(tabs.length > 0 ? { findTab: () => setOpen(true) } : {})
  if (!isNeeded && !isOpen) return null
  return (
    <Popover
      label="All tabs"
      open={isOpen}
      onOpenChange={setOpen}
      onClosed={focusPage}
      trigger={<IconButton label="All tabs" shortcut={keys} icon={ChevronDown} />}
    >
      <Tabs tabs={tabs} onOpen={() => setOpen(false)} />
    </Popover>
  )
}

function Tabs({ tabs, onOpen }: { tabs: readonly Tab[]; onOpen: () => void }) {
  const [text, setText] = useState('')
  const words = wordsOf(text)
  const found = tabs.filter(tab => {
    const names = [tab.panes?.name, ...panesOf(tab).map(({ title }) => title)].join(' ').toLowerCase()
    return words.every(word => names.includes(word))
  })
  const open = (tab: Tab) => {
    onOpen()
    activateTab(tab.id)
  }
  return (
    <div
      className="flex max-h-(--radix-popover-content-available-height) w-80 flex-col gap-2 p-2"
      // The height depends on the number of all tabs, so that it doesn't change while somebody types.
      style={{ height: Math.min(tabs.length, mostRows) * 40 + 56 }}
    >
      <Finder
        label="Find a tab"
        listLabel="Tabs"
        text={text}
        onText={setText}
        items={found}
        keyOf={tab => tab.id}
        render={tab => <Row tab={tab} onClick={() => open(tab)} />}
        onOpen={open}
      >
        <EmptyState icon={Search} title={`Nothing matches "${text.trim()}".`} />
      </Finder>
    </div>
  )
}

/** A single click opens the tab, as in a menu. */
function Row({ tab, onClick }: { tab: Tab; onClick: () => void }) {
  const paneId = useFocusedPane(tab)
  const pane = useSessionStore(store => store.getTab(paneId)) ?? tab
  const status = useTabStatus(tab)
  return (
    <div className="flex h-full items-center gap-2 px-2" onClick={onClick}>
      <TabIcon tab={pane} />
      <CutText className="grow">{tab.panes?.name ?? pane.title}</CutText>
      {status && <StatusMark status={status.status} />}
    </div>
  )
}
