import { Ellipsis, FileInput, FileOutput, FolderPlus, Plus, Server, Terminal } from 'lucide-react'
import { lazy, Suspense, useEffect, useMemo, useState } from 'react'
import { useLocation } from 'react-router'

import { Button, IconButton } from '@/ui/button'
import { EmptyState, NoItems } from '@/ui/empty-state'
import { focusPageNext } from '@/ui/focus'
import { ListPage } from '@/ui/list-page'
import { Menu } from '@/ui/menu'
import { reportFailure } from '@/ui/notices'
import { useSelection } from '@/ui/use-selection'

import { openTerminals } from '@/features/terminal/connect'
import { UnreadableRecord } from '@/features/records/unreadable-record'
import { useVault } from '@/features/records/vault-store'
import { Breadcrumb } from '@/features/hosts/breadcrumb'
import { DeleteDialog } from '@/features/hosts/delete-dialog'
import { FolderDialog } from '@/features/hosts/folder-dialog'
import { fullName } from '@/features/hosts/full-name'
import { HostDialog } from '@/features/hosts/host-dialog'
import { Row } from '@/features/hosts/host-rows'
import { canChange, hostsAmong, isHost, itemsIn, movableAmong, type Item } from '@/features/hosts/items'
import { setDragged } from '@/features/hosts/moving'
import { askToCopy } from '@/features/copying/store'
import { shownIds } from '../copying'
import { openingFiles, rowMenu } from './row-menu'
import { folderPath } from '@/features/hosts/folder-tree'
import { searchHosts } from '@/features/hosts/search'
import { loadHosts, openFolder, sharedFolder, useHosts } from '@/features/hosts/store'
import type { Folder, Host } from '@/features/hosts/types'
import { useFoldersOf, useHostsOf } from '@/features/hosts/of-vault'
import { liesInVault, useCurrentVault } from '@/features/account/team-store'

const ImportDialog = lazy(() => import('@/features/ssh-config/import-dialog'))
const ExportDialog = lazy(() => import('@/features/ssh-config/export-dialog'))

const importing = 'Import from an SSH configuration…'

type Asking =
  | { kind: 'import' | 'export' }
  | { kind: 'host'; host?: Host; address?: string }
  | { kind: 'folder'; folder?: Folder }
  | { kind: 'delete'; ids: string[] }

export function HostsPage() {
  const openFolderId = useHosts(state => state.openFolderId)
  const isLoaded = useHosts(state => state.status === 'ready')
  const { teamId, isWritable } = useCurrentVault()
  const { hosts, folders, unreadable } = useShownRecords()
  // Whether to offer to copy personal hosts into the team that is shown: only while the team has no hosts.
  const canCopyHosts = useHosts(
    state => teamId !== null && hosts.length === 0 && state.hosts.values().some(({ teamId }) => !teamId),
  )
  const [text, setText] = useState('')
  const [asking, ask] = useState<Asking>()
  const path = folderPath(folders, openFolderId)
  const folderId = path.at(-1)?.id ?? null
  const wanted = text.trim()
  const canAdd = isWritable && folderId !== sharedFolder.id

  const items = useMemo((): readonly Item[] => {
    return wanted ? searchHosts(hosts, folders, wanted) : itemsIn({ hosts, folders, unreadable }, folderId)
  }, [hosts, folders, unreadable, folderId, wanted])
  const selection = useSelection(items)
  const { chosen, select } = selection

  // Each visit begins without a search, and selects what the navigation asks for.
  const { key: visit, state } = useLocation()
  useEffect(() => {
    const ids = shownIds(state)
    setText('')
    select(ids[0] ?? null, new Set(ids))
  }, [visit])

  /** Opens a folder and selects that row in it. */
  const goTo = (id: string | null, row: string | null = null) => {
    setText('')
    openFolder(id)
    select(row)
    focusPageNext()
  }
  const open = (item: Item, hasCtrl = false) => {
    if (hasCtrl && isHost(item) && chosen.length === 1) openingFiles(item).onSelect()
    else if ('folder' in item && chosen.length === 1) goTo(item.id)
    else void connect(hostsAmong(chosen))
  }
  const edit = (item: Item) => {
    if (!canChange([item])) return
    if ('folder' in item) ask({ kind: 'folder', folder: item.folder })
    if (isHost(item)) ask({ kind: 'host', host: useHosts.getState().hosts.get(item.id) ?? item })
  }
  const remove = () => canChange(chosen) && ask({ kind: 'delete', ids: chosen.map(({ id }) => id) })
  const close = () => ask(undefined)

  return (
    <>
      <ListPage
        label="Hosts"
        heading={<Breadcrumb path={wanted ? [] : path} onOpen={goTo} />}
        search={{ label: 'Search hosts', text, onChange: setText }}
        actions={
          canAdd && (
            <>
              <Menu
                trigger={<IconButton label="Import and export" icon={Ellipsis} />}
                entries={[
                  {
                    label: importing,
                    icon: FileInput,
                    disabled: !isLoaded,
                    onSelect: () => ask({ kind: 'import' }),
                  },
                  // A team's hosts are not exported.
                  teamId === null && {
                    label: 'Export as an SSH configuration…',
                    icon: FileOutput,
                    disabled: hosts.length === 0,
                    onSelect: () => ask({ kind: 'export' }),
                  },
                ]}
              />
              <IconButton label="New folder" icon={FolderPlus} onClick={() => ask({ kind: 'folder' })} />
              <Button variant="primary" icon={Plus} onClick={() => ask({ kind: 'host' })}>
                New host
              </Button>
            </>
          )
        }
        items={items}
        placeholder={
          <NoHosts
            wanted={wanted}
            isInFolder={folderId !== null}
            onNew={canAdd ? () => ask({ kind: 'host', address: wanted }) : undefined}
            onImport={canAdd && hosts.length === 0 ? () => ask({ kind: 'import' }) : undefined}
            onCopy={canAdd && canCopyHosts ? () => askToCopy({ from: null, to: teamId }) : undefined}
          />
        }
        selection={selection}
        render={item =>
          'reason' in item ? (
            <UnreadableRecord
              teamId={item.teamId}
              reason={item.reason}
              onDelete={() => ask({ kind: 'delete', ids: [item.id] })}
            />
          ) : (
            <Row item={item} hostName={wanted && isHost(item) ? fullName(item, true) : undefined} />
          )
        }
        menuOf={item =>
          rowMenu(item, chosen, { open: () => open(item), edit: () => edit(item), remove, select })
        }
        actionsOf={item =>
          isHost(item)
            ? [{ label: 'Connect', icon: Terminal, onSelect: () => void connect([item]) }, openingFiles(item)]
            : []
        }
        onOpen={open}
        onEdit={edit}
        onDelete={remove}
        onBack={() => folderId && goTo(path.at(-2)?.id ?? null, folderId)}
        onDrag={isDragging => setDragged(isDragging ? movableAmong(chosen) : [], canChange(chosen))}
      />
      {asking?.kind === 'host' && (
        <HostDialog
          host={asking.host}
          address={asking.address}
          folderId={folderId}
          onAdded={host => goTo(host.folderId, host.id)}
          onClose={close}
        />
      )}
      {asking?.kind === 'folder' && (
        <FolderDialog
          folder={asking.folder}
          vault={teamId}
          parentId={folderId}
          onAdded={({ id }) => goTo(folderId, id)}
          onClose={close}
        />
      )}
      {asking?.kind === 'delete' && <DeleteDialog ids={asking.ids} onClose={close} />}
      <Suspense>
        {asking?.kind === 'import' && (
          <ImportDialog hosts={hosts} teamId={teamId} folderId={folderId} onClose={close} />
        )}
        {asking?.kind === 'export' && <ExportDialog selected={movableAmong(chosen)} onClose={close} />}
      </Suspense>
    </>
  )
}

function useShownRecords() {
  const { teamId } = useCurrentVault()
  const hosts = useHostsWithUsers(teamId)
  const own = useFoldersOf(teamId)
  const all = useHosts(state => state.unreadable)
  const hasShared = hosts.some(({ share }) => share)
  return {
    hosts,
    folders: useMemo(
      () => (hasShared ? new Map(own).set(sharedFolder.id, sharedFolder) : own),
      [own, hasShared],
    ),
    unreadable: useMemo(() => all.filter(record => liesInVault(record.teamId, teamId)), [all, teamId]),
  }
}

/** A host with an identity is signed in to as that identity's user, whatever its record says. */
function useHostsWithUsers(vault: string | null): Host[] {
  const hosts = useHostsOf(vault)
  const entries = useVault(state => state.entries)
  return useMemo(
    () =>
      hosts.map(host => {
        const username = host.authType === 'identity' && entries.get(host.identityId ?? '')?.username
        return username ? { ...host, username } : host
      }),
    [hosts, entries],
  )
}

const connect = (hosts: Host[]) => openTerminals(hosts).catch(reportFailure('Could not open a terminal'))

function NoHosts({
  wanted,
  isInFolder,
  onNew,
  onImport,
  onCopy,
}: {
  wanted: string
  isInFolder: boolean
  onNew?: () => void
  onImport?: () => void
  onCopy?: () => void
}) {
  const action = onNew && (
    <Button variant="primary" onClick={onNew}>
      New host
    </Button>
  )
  return (
    <NoItems noun="hosts" list={useHosts()} onReload={loadHosts} wanted={wanted} action={action}>
      <EmptyState
        icon={Server}
        title={isInFolder ? 'This folder is empty' : 'No hosts yet'}
        text={onNew && 'Add a server and open its terminal.'}
        action={
          <>
            {action}
            {onCopy && <Button onClick={onCopy}>Copy from your vault…</Button>}
            {onImport && <Button onClick={onImport}>{importing}</Button>}
          </>
        }
      />
    </NoItems>
  )
}
