import { CircleAlert, FolderPlus, Plus, Search, Server } from 'lucide-react'
import { useEffect, useMemo, useState } from 'react'
import { useLocation } from 'react-router'

import { Button, IconButton } from '@/ui/button'
import { EmptyState, Loading } from '@/ui/empty-state'
import { focusPage } from '@/ui/focus'
import { ListPage, UnreadableRow } from '@/ui/list-page'
import { reportFailure } from '@/ui/notices'
import { useSelection } from '@/ui/use-selection'

import { openTerminal } from '../terminal/connect'
import { useVault } from '../vault/store'
import { Breadcrumb } from './breadcrumb'
import { DeleteDialog } from './delete-dialog'
import { FolderDialog } from './folder-dialog'
import { HostDialog } from './host-dialog'
import { Row } from './host-rows'
import { hostsAmong, itemsFound, itemsIn, movableAmong, type Item } from './items'
import { setDragged } from './moving'
import { rowMenu } from './row-menu'
import { folderPath } from './search'
import { loadHosts, openFolder, useHosts } from './store'
import type { Folder, Host } from './types'

type Asking =
  | { kind: 'host'; host?: Host; address?: string }
  | { kind: 'folder'; folder?: Folder }
  | { kind: 'delete'; ids: string[] }

export function HostsPage() {
  const { folders, unreadable, openFolderId } = useHosts()
  const hosts = useHostsWithUsers()
  const [text, setText] = useState('')
  const [asking, ask] = useState<Asking>()
  const path = folderPath(folders, openFolderId)
  const folderId = path.at(-1)?.id ?? null
  const wanted = text.trim()

  const items = useMemo(() => {
    const records = { hosts, folders, unreadable }
    return wanted ? itemsFound(records, wanted) : itemsIn(records, folderId)
  }, [hosts, folders, unreadable, folderId, wanted])
  const selection = useSelection(items)
  const { chosen, select } = selection

  // Whoever comes here anew looks for something else.
  const { key: visit } = useLocation()
  useEffect(() => {
    setText('')
    select(null)
  }, [visit])

  /** Shows a folder, and in it the row that matters. */
  const goTo = (id: string | null, key: string | null = null) => {
    setText('')
    openFolder(id)
    select(key)
    focusPage()
  }
  const open = (item: Item) => {
    if (item.kind === 'folder' && chosen.length === 1) goTo(item.key)
    else void connect(hostsAmong(chosen))
  }
  const edit = (item: Item) => {
    if (item.kind === 'folder') ask({ kind: 'folder', folder: item.folder })
    if (item.kind === 'host') ask({ kind: 'host', host: useHosts.getState().hosts.get(item.key) })
  }
  const remove = () => ask({ kind: 'delete', ids: chosen.map(({ key }) => key) })
  const close = () => ask(undefined)

  return (
    <>
      <ListPage
        label="Hosts"
        heading={<Breadcrumb path={wanted ? [] : path} onOpen={goTo} />}
        search={{ label: 'Search hosts', text, onChange: setText }}
        actions={
          <>
            <IconButton label="New folder" icon={FolderPlus} onClick={() => ask({ kind: 'folder' })} />
            <Button variant="primary" icon={Plus} onClick={() => ask({ kind: 'host' })}>
              New host
            </Button>
          </>
        }
        items={items}
        placeholder={
          <NoHosts
            wanted={wanted}
            isInFolder={folderId !== null}
            onNew={() => ask({ kind: 'host', address: wanted })}
          />
        }
        selection={selection}
        render={item =>
          item.kind === 'unreadable' ? (
            <UnreadableRow reason={item.reason} onDelete={() => ask({ kind: 'delete', ids: [item.key] })} />
          ) : (
            <Row item={item} />
          )
        }
        menuOf={item =>
          rowMenu(item, chosen, { open: () => open(item), edit: () => edit(item), remove, select })
        }
        onOpen={open}
        onEdit={edit}
        onDelete={remove}
        onBack={() => folderId && goTo(path.at(-2)?.id ?? null, folderId)}
        onDrag={isDragging => setDragged(isDragging ? movableAmong(chosen) : [])}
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
          parentId={folderId}
          onAdded={({ id }) => goTo(folderId, id)}
          onClose={close}
        />
      )}
      {asking?.kind === 'delete' && <DeleteDialog ids={asking.ids} onClose={close} />}
    </>
  )
}

/** A host with an identity is signed in to as that identity's user, whatever its record says. */
function useHostsWithUsers(): Host[] {
  const hosts = useHosts(state => state.hosts)
  const entries = useVault(state => state.entries)
  return useMemo(
    () =>
      [...hosts.values()].map(host => {
        const username = host.authType === 'identity' && entries.get(host.identityId ?? '')?.username
        return username ? { ...host, username } : host
      }),
    [hosts, entries],
  )
}

async function connect(hosts: Host[]) {
  await Promise.all(hosts.map(host => openTerminal(host))).catch(reportFailure('Could not open a terminal'))
}

function NoHosts({ wanted, isInFolder, onNew }: { wanted: string; isInFolder: boolean; onNew: () => void }) {
  const { status, error } = useHosts()
  if (status === 'loading') return <Loading text="Loading your hosts" />
  if (status === 'failed')
    return (
      <EmptyState
        icon={CircleAlert}
        title="Could not read your hosts"
        text={error}
        action={<Button onClick={() => void loadHosts()}>Try again</Button>}
      />
    )
  const action = (
    <Button variant="primary" onClick={onNew}>
      New host
    </Button>
  )
  if (wanted) return <EmptyState icon={Search} title={`Nothing matches "${wanted}".`} action={action} />
  return (
    <EmptyState
      icon={Server}
      title={isInFolder ? 'This folder is empty' : 'No hosts yet'}
      text="Add a server and open its terminal."
      action={action}
    />
  )
}
