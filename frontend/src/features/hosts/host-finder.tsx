import { FolderOpen, Search, Server } from 'lucide-react'
import { useMemo, useRef, useState, type ReactNode } from 'react'

import { Button, IconButton } from '@/ui/button'
import { CutText } from '@/ui/cut-text'
import { EmptyState } from '@/ui/empty-state'
import { Finder } from '@/ui/finder'
import { reportFailure } from '@/ui/notices'

import { addressText } from './address'
import { fullName } from './full-name'
import { HostDialog } from './host-dialog'
import { HostIcon } from './host-icon'
import { inOwnOrder, searchHosts } from './search'
import { useHosts } from './store'
import type { Host } from './types'
import { teamOf, useCurrentVault } from '../account/team-store'

type Opener = (host: Host) => Promise<void>

const idOf = ({ id }: Host) => id

/** A search over the hosts, with the last used ones below it. */
export function HostFinder({
  heading,
  firstId,
  onOpen,
  onOpenFiles,
}: {
  heading?: ReactNode
  /** The host that Enter opens before anything is typed. */
  firstId?: string | null
  onOpen: Opener
  /** The other way to open a host, where `onOpen` opens a terminal. */
  onOpenFiles?: Opener
}) {
  const { status, hosts, folders } = useHosts()
  const { isWritable } = useCurrentVault()
  const [text, setText] = useState('')
  const [isAdding, setAdding] = useState(false)
  const isOpening = useRef(false)
  const wanted = text.trim()
  const found = useMemo(() => {
    if (wanted) return searchHosts([...hosts.values()], folders, wanted)
    const rank = (host: Host) => (host.id === firstId ? Number.MAX_VALUE : (host.lastUsedAt ?? 0))
    return inOwnOrder([...hosts.values()]).toSorted((a, b) => rank(b) - rank(a))
  }, [hosts, folders, wanted, firstId])

  const open = (host: Host, opener = onOpen) => {
    if (isOpening.current) return
    isOpening.current = true
    opener(host)
      .catch(reportFailure('Could not connect'))
      .finally(() => (isOpening.current = false))
  }

  return (
    <div className="@container mx-auto flex min-h-0 w-full max-w-140 flex-col gap-2 px-4 before:h-[8%] before:shrink-0">
      {heading}
      <Finder
        label="Find a host"
        listLabel={wanted ? 'Hosts' : 'Last used'}
        text={text}
        onText={setText}
        items={found}
        keyOf={idOf}
        onOpen={(host, hasCtrl) => open(host, hasCtrl ? onOpenFiles : undefined)}
        render={(host, isChosen) => (
          <div className="group/host grid h-full grid-cols-[16px_1fr_auto] items-center gap-3 px-2 @min-[400px]:grid-cols-[16px_1fr_1fr_auto]">
            <HostIcon os={host.os} />
            <span className="flex min-w-0 items-center gap-2">
              <CutText className="font-medium">{fullName(host, true)}</CutText>
              {host.teamId && (
                <CutText className="text-sm">{teamOf(host.teamId)?.name ?? host.share?.owner ?? ''}</CutText>
              )}
            </span>
            <CutText className="hidden font-terminal text-sm @min-[400px]:inline">
              {addressText(host)}
            </CutText>
            {onOpenFiles && (
              <IconButton
                label="Open files"
                shortcut="Ctrl+Enter"
                icon={FolderOpen}
                tabIndex={-1}
                className={isChosen ? undefined : 'invisible group-hover/host:visible'}
                onClick={() => open(host, onOpenFiles)}
              />
            )}
          </div>
        )}
      >
        {status === 'ready' && (
          <div>
            <EmptyState
              icon={wanted ? Search : Server}
              title={wanted ? `Nothing matches "${wanted}".` : 'No hosts yet'}
              action={
                isWritable && (
                  <Button variant="primary" onClick={() => setAdding(true)}>
                    New host
                  </Button>
                )
              }
            />
          </div>
        )}
      </Finder>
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
