import { Search, Server } from 'lucide-react'
import { useMemo, useRef, useState } from 'react'

import { Button } from '@/ui/button'
import { EmptyState } from '@/ui/empty-state'
import { reportFailure } from '@/ui/notices'
import { RecordList } from '@/ui/record-list'
import { SearchField } from '@/ui/search-field'

import { addressText } from '../hosts/address'
import { HostDialog } from '../hosts/host-dialog'
import { HostIcon } from '../hosts/host-icon'
import { inOrder, searchHosts } from '../hosts/search'
import { useHosts } from '../hosts/store'
import type { Host } from '../hosts/types'
import { turnIntoTerminal } from '../terminal/connect'
import { cycle } from './pane-tree'
import type { Tab } from './types'

/** Finds a host and turns this very tab or pane into its terminal. */
export function NewTabPage({ tab }: { tab: Tab }) {
  const { status, hosts, folders } = useHosts()
  const [text, setText] = useState('')
  const [active, setActive] = useState<string | null>(null)
  const [isAdding, setAdding] = useState(false)
  const isOpening = useRef(false)
  const wanted = text.trim()
  const found = useMemo(() => {
    if (wanted) return searchHosts([...hosts.values()], folders, wanted)
    // After a split, Enter alone gives a second terminal of the same host.
    const rank = (host: Host) => (host.id === tab.hostId ? Number.MAX_VALUE : (host.lastUsedAt ?? 0))
    return inOrder([...hosts.values()]).sort((a, b) => rank(b) - rank(a))
  }, [hosts, folders, wanted, tab.hostId])
  const chosen = found.find(({ id }) => id === active) ?? found[0]

  const open = (host: Host) => {
    if (isOpening.current) return
    isOpening.current = true
    turnIntoTerminal(tab.id, host)
      .catch(reportFailure('Could not connect'))
      .finally(() => (isOpening.current = false))
  }

  return (
    <div className="mx-auto flex min-h-0 w-full max-w-140 flex-col gap-2 px-4 before:h-[8%] before:shrink-0">
      <SearchField
        data-pane-focus
        aria-label="Find a host"
        placeholder="Find a host"
        value={text}
        onChange={event => {
          setText(event.target.value)
          setActive(null)
        }}
        onKeyDown={event => {
          if (event.key === 'Escape') setText('')
          if (!chosen) return
          if (event.key === 'Enter') open(chosen)
          const step = { ArrowDown: 1, ArrowUp: -1 }[event.key]
          if (!step) return
          event.preventDefault()
          setActive(cycle(found, chosen, step)!.id)
        }}
      />
      {chosen ? (
        <RecordList
          label={wanted ? 'Hosts' : 'Last used'}
          items={found}
          keyOf={host => host.id}
          active={chosen.id}
          selected={new Set([chosen.id])}
          onSelect={setActive}
          onOpen={open}
          render={host => (
            <div className="grid h-full grid-cols-[16px_1fr_1fr] items-center gap-3 px-2">
              <HostIcon os={host.os} />
              <bdi className="truncate font-medium">{host.name}</bdi>
              <bdi className="truncate font-mono text-sm">{addressText(host)}</bdi>
            </div>
          )}
        />
      ) : (
        status === 'ready' && (
          <div>
            <EmptyState
              icon={wanted ? Search : Server}
              title={wanted ? `Nothing matches "${wanted}".` : 'No hosts yet'}
              action={
                <Button variant="primary" onClick={() => setAdding(true)}>
                  New host
                </Button>
              }
            />
          </div>
        )
      )}
      {isAdding && (
        <HostDialog
          host={undefined}
          address={wanted || undefined}
          folderId={null}
          onClose={() => setAdding(false)}
        />
      )}
    </div>
  )
}
