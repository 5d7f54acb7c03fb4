import { useMemo, useState } from 'react'

import { reportFailure } from '@/ui/notices'
import { RecordList } from '@/ui/record-list'
import { SearchField } from '@/ui/search-field'

import { addressText } from '../hosts/address'
import { HostIcon } from '../hosts/host-icon'
import { searchHosts } from '../hosts/search'
import { useHosts } from '../hosts/store'
import type { Host } from '../hosts/types'
import { connect, tabFor } from '../terminal/connect'
import { useSessionStore } from './store'
import type { Tab } from './types'

/** Finds a host and turns this very tab or pane into its terminal. */
export function NewTabPage({ tab, isFocused }: { tab: Tab; isFocused: boolean }) {
  const { hosts, folders } = useHosts()
  const [text, setText] = useState('')
  const [active, setActive] = useState<string | null>(null)
  const found = useMemo(() => {
    const all = [...hosts.values()]
    if (text.trim()) return searchHosts(all, folders, text)
    return all.toSorted((a, b) => (b.lastUsedAt ?? 0) - (a.lastUsedAt ?? 0))
  }, [hosts, folders, text])
  const chosen = found.find(({ id }) => id === active) ?? found[0]

  const open = async (host: Host) => {
    const { title, type, status, hostId, hostname, username, port } = tabFor(host)
    const sessions = useSessionStore.getState()
    await sessions.updateTab(tab.id, {
      title,
      tabType: type,
      status,
      hostId,
      metadata: { hostname, username, port },
    })
    await connect(tab.id, host)
  }
  const start = (host: Host | undefined) => host && void open(host).catch(reportFailure('Could not connect'))

  return (
    <div className="mx-auto flex w-full max-w-140 flex-col gap-3 px-6 pt-[12vh]">
      <SearchField
        autoFocus={isFocused}
        aria-label="Find a host"
        placeholder="Find a host"
        value={text}
        onChange={event => {
          setText(event.target.value)
          setActive(null)
        }}
        onKeyDown={event => {
          const step = { ArrowDown: 1, ArrowUp: -1 }[event.key]
          if (event.key === 'Enter') start(chosen)
          if (!step || found.length === 0) return
          event.preventDefault()
          setActive(found.at((found.indexOf(chosen!) + step) % found.length)!.id)
        }}
      />
      <RecordList
        label={text.trim() ? 'Hosts' : 'Last used'}
        items={found}
        keyOf={host => host.id}
        active={chosen?.id ?? null}
        selected={new Set(chosen ? [chosen.id] : [])}
        onSelect={setActive}
        onOpen={start}
        render={host => (
          <div className="flex h-full items-center gap-3 px-2">
            <HostIcon os={host.os} />
            <bdi className="min-w-0 grow truncate font-medium">{host.name}</bdi>
            <span className="truncate text-sm">{addressText(host)}</span>
          </div>
        )}
      />
    </div>
  )
}
