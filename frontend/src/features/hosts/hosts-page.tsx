import {
  ChevronRight,
  CircleAlert,
  Copy,
  Folder as FolderIcon,
  FolderInput,
  FolderPlus,
  Pencil,
  Plus,
  Search,
  Server,
  Star,
  Terminal,
  Trash2,
} from 'lucide-react'
import { useDeferredValue, useMemo, useRef, useState, type KeyboardEvent } from 'react'
import { create } from 'zustand'

import { Button, IconButton } from '@/ui/button'
import { EmptyState, Loading } from '@/ui/empty-state'
import type { MenuEntries } from '@/ui/menu'
import { reportFailure } from '@/ui/notices'
import { RecordList } from '@/ui/record-list'
import { SearchField } from '@/ui/search-field'
import { timeAgo } from '@/ui/time'
import { Tooltip } from '@/ui/tooltip'

import { openTerminal } from '../terminal/connect'
import { addressText } from './address'
import { DeleteHosts, DeleteFolder, FolderDialog } from './folder-dialogs'
import { HostDialog } from './host-dialog'
import { HostIcon } from './host-icon'
import { folderPath, inOrder, searchHosts } from './search'
import { duplicateHost, liesIn, loadHosts, moveFolder, placeHosts, useHosts } from './store'
import type { Folder, Host, Unreadable } from './types'

/** The folder that the page shows; the sidebar sets it too. */
export const useOpenFolder = create<{ id: string | null }>(() => ({ id: null }))

export const openFolder = (id: string | null) => useOpenFolder.setState({ id })

type Item =
  | { kind: 'folder'; key: string; folder: Folder; count: number }
  | { kind: 'host'; key: string; host: Host }
  | { kind: 'unreadable'; key: string; record: Unreadable }

type Open =
  | { kind: 'host'; host?: Host; address?: string }
  | { kind: 'folder'; folder?: Folder }
  | { kind: 'delete hosts'; ids: string[] }
  | { kind: 'delete folder'; folder: Folder }

const connect = (hosts: Host[]) => {
  for (const host of hosts) void openTerminal(host).catch(reportFailure('Could not open a terminal'))
}

export function HostsPage() {
  const { status, error, hosts, folders, unreadable } = useHosts()
  const folderId = useOpenFolder(({ id }) => (id && folders.has(id) ? id : null))
  const [text, setText] = useState('')
  const wanted = useDeferredValue(text.trim())
  const [active, setActive] = useState<string | null>(null)
  const [selected, setSelected] = useState<ReadonlySet<string>>(new Set())
  const [open, setOpen] = useState<Open | null>(null)
  const search = useRef<HTMLInputElement>(null)

  const items = useMemo<Item[]>(() => {
    const hostItem = (host: Host): Item => ({ kind: 'host', key: host.id, host })
    if (wanted) return searchHosts([...hosts.values()], folders, wanted).map(hostItem)
    const isHere = (parent: string | null) => (parent && folders.has(parent) ? parent : null) === folderId
    return [
      ...inOrder([...folders.values()].filter(folder => isHere(folder.parentId))).map((folder): Item => ({
        kind: 'folder',
        key: folder.id,
        folder,
        count: [...hosts.values()].filter(host => liesIn(folders, host.folderId, folder.id)).length,
      })),
      ...inOrder([...hosts.values()].filter(host => isHere(host.folderId))).map(hostItem),
      ...(folderId ? [] : unreadable.map((record): Item => ({ kind: 'unreadable', key: record.id, record }))),
    ]
  }, [hosts, folders, unreadable, folderId, wanted])

  const chosenHosts = (item: Item) => {
    const keys = selected.has(item.key) ? selected : new Set([item.key])
    return items.flatMap(item => (item.kind === 'host' && keys.has(item.key) ? [item.host] : []))
  }

  const openItem = (item: Item) => {
    if (item.kind === 'folder') openFolder(item.folder.id)
    else if (item.kind === 'host') connect(chosenHosts(item))
  }

  const edit = (item: Item) => {
    if (item.kind === 'folder') setOpen({ kind: 'folder', folder: item.folder })
    if (item.kind === 'host') setOpen({ kind: 'host', host: item.host })
  }

  const remove = (item: Item) => {
    if (item.kind === 'folder') setOpen({ kind: 'delete folder', folder: item.folder })
    else
      setOpen({
        kind: 'delete hosts',
        ids: item.kind === 'host' ? chosenHosts(item).map(({ id }) => id) : [item.key],
      })
  }

  const moveHere = (ids: readonly string[], folder: string | null) => {
    const moving = ids.flatMap(id => folders.get(id) ?? [])
    const work = [
      placeHosts(
        ids.filter(id => hosts.has(id)),
        { folderId: folder },
      ),
      ...moving.filter(({ id }) => !liesIn(folders, folder, id)).map(entry => moveFolder(entry, folder)),
    ]
    Promise.all(work).catch(reportFailure('Could not move the hosts'))
  }

  const places = (ids: string[], except: string | null): MenuEntries => [
    { label: 'Hosts', icon: Server, disabled: except === null, onSelect: () => moveHere(ids, null) },
    'line',
    ...inOrder([...folders.values()])
      .filter(({ id }) => !ids.some(moved => liesIn(folders, id, moved)))
      .map(({ id }) => ({
        label: folderPath(folders, id)
          .map(({ name }) => name)
          .join(' / '),
        icon: FolderIcon,
        disabled: id === except,
        onSelect: () => moveHere(ids, id),
      })),
  ]

  const menuOf = (item: Item): MenuEntries => {
    const removal = {
      label: 'Delete',
      icon: Trash2,
      shortcut: 'Delete',
      danger: true,
      onSelect: () => remove(item),
    }
    if (item.kind === 'unreadable') return [removal]
    const editing = {
      label: item.kind === 'folder' ? 'Rename' : 'Edit',
      icon: Pencil,
      shortcut: 'F2',
      onSelect: () => edit(item),
    }
    if (item.kind === 'folder')
      return [
        { label: 'Open', icon: FolderIcon, shortcut: 'Enter', onSelect: () => openItem(item) },
        editing,
        { label: 'Move to folder', icon: FolderInput, items: places([item.key], item.folder.parentId) },
        'line',
        removal,
      ]
    const chosen = chosenHosts(item)
    const ids = chosen.map(({ id }) => id)
    const single = chosen.length === 1
    const { favorite } = item.host
    return [
      { label: 'Connect', icon: Terminal, shortcut: 'Enter', onSelect: () => connect(chosen) },
      single && editing,
      single && {
        label: 'Duplicate',
        icon: Copy,
        onSelect: () => void duplicateHost(item.key).catch(reportFailure('Could not duplicate the host')),
      },
      { label: 'Move to folder', icon: FolderInput, items: places(ids, item.host.folderId) },
      {
        label: favorite ? 'No longer a favourite' : 'Favourite',
        icon: Star,
        onSelect: () =>
          void placeHosts(ids, { favorite: !favorite }).catch(reportFailure('Could not change the host')),
      },
      'line',
      removal,
    ]
  }

  const keyDown = (event: KeyboardEvent, item: Item | undefined) => {
    if (event.key === 'F2' && item) edit(item)
    else if (event.key === 'Delete' && item) remove(item)
    else if (event.key === 'Backspace' && folderId) openFolder(folders.get(folderId)?.parentId ?? null)
    else if (event.key === 'Escape' && text) setText('')
    else if (event.key.length === 1 && event.key !== ' ' && !event.ctrlKey && !event.altKey && !event.metaKey)
      search.current?.focus() // what is typed on the list goes into the field
  }

  const newHost = (address?: string) => setOpen({ kind: 'host', ...(address ? { address } : {}) })

  return (
    <section
      aria-label="Hosts"
      className="@container flex h-full min-h-0 flex-col"
      onKeyDown={event => {
        if (event.key === 'f' && event.ctrlKey && !event.shiftKey) {
          event.preventDefault()
          search.current?.select()
        }
      }}
    >
      <header className="flex items-center gap-2 px-4 pt-4 pb-3 @min-[800px]:px-6">
        <Breadcrumb path={folderPath(folders, folderId)} onDrop={(ids, folder) => moveHere(ids, folder)} />
        <SearchField
          className="w-64 min-w-32"
          ref={search}
          aria-label="Search hosts"
          placeholder="Search hosts"
          value={text}
          onChange={event => setText(event.target.value)}
          onKeyDown={event => {
            const first = items[0]
            if (event.key === 'Enter' && first) openItem(first)
            if (event.key === 'Escape') setText('')
            if (event.key === 'ArrowDown') {
              event.preventDefault()
              event.currentTarget.closest('section')?.querySelector<HTMLElement>('[role=listbox]')?.focus()
            }
          }}
        />
        <IconButton label="New folder" icon={FolderPlus} onClick={() => setOpen({ kind: 'folder' })} />
        <Button variant="primary" icon={Plus} onClick={() => newHost()}>
          New host
        </Button>
      </header>
      {status === 'loading' ? (
        <Loading text="Opening your hosts" />
      ) : status === 'failed' ? (
        <EmptyState
          icon={CircleAlert}
          title="Could not read your hosts"
          text={error}
          action={<Button onClick={() => void loadHosts()}>Try again</Button>}
        />
      ) : items.length > 0 ? (
        <RecordList
          label="Hosts"
          className="px-2 @min-[800px]:px-4"
          items={items}
          keyOf={item => item.key}
          render={item => <Row item={item} />}
          active={active}
          selected={selected}
          onSelect={(active, selected) => {
            setActive(active)
            setSelected(selected)
          }}
          onOpen={openItem}
          menuOf={menuOf}
          onKey={keyDown}
          dragOf={item => ({
            onDragStart: event => {
              const ids = selected.has(item.key) ? [...selected] : [item.key]
              event.dataTransfer.setData(dragType, JSON.stringify(ids))
              dragged = ids
            },
            dropOn:
              item.kind === 'folder' && !dragged.includes(item.key)
                ? () => moveHere(dragged, item.key)
                : undefined,
          })}
        />
      ) : wanted ? (
        <EmptyState
          icon={Search}
          title={`Nothing matches "${wanted}".`}
          action={
            <Button variant="primary" onClick={() => newHost(wanted)}>
              New host
            </Button>
          }
        />
      ) : (
        <EmptyState
          icon={Server}
          title={folderId ? 'This folder is empty' : 'No hosts yet'}
          text="Add a server and open its terminal."
          action={
            <Button variant="primary" onClick={() => newHost()}>
              New host
            </Button>
          }
        />
      )}
      {open?.kind === 'host' && (
        <HostDialog
          host={open.host}
          address={open.address}
          folderId={folderId}
          onClose={() => setOpen(null)}
        />
      )}
      {open?.kind === 'folder' && (
        <FolderDialog folder={open.folder} parentId={folderId} onClose={() => setOpen(null)} />
      )}
      {open?.kind === 'delete hosts' && <DeleteHosts ids={open.ids} onClose={() => setOpen(null)} />}
      {open?.kind === 'delete folder' && <DeleteFolder folder={open.folder} onClose={() => setOpen(null)} />}
    </section>
  )
}

const dragType = 'application/x-velith-records'
/** What is being dragged: the page may read it only when it is dropped. */
let dragged: string[] = []

function Breadcrumb({
  path,
  onDrop,
}: {
  path: Folder[]
  onDrop: (ids: string[], folder: string | null) => void
}) {
  const steps = [{ id: null, name: 'Hosts' }, ...path]
  return (
    <nav aria-label="Folder" className="flex min-w-0 grow items-center">
      {steps.map(({ id, name }, i) => (
        <span key={id ?? 'root'} className="flex min-w-0 items-center last:shrink-0">
          {i > 0 && <ChevronRight size={14} className="mx-0.5 shrink-0 text-muted-foreground" aria-hidden />}
          <button
            type="button"
            aria-current={i === steps.length - 1 ? 'page' : undefined}
            onClick={() => openFolder(id)}
            onDragOver={event => event.preventDefault()}
            onDrop={() => onDrop(dragged, id)}
            className="truncate rounded-sm px-1 py-0.5 text-lg font-semibold text-muted-foreground hover:text-foreground aria-[current=page]:text-foreground"
          >
            <bdi>{name}</bdi>
          </button>
        </span>
      ))}
    </nav>
  )
}

/** One grid for all rows, so that what belongs together stands under each other; the right end goes first. */
const columns =
  'grid h-full items-center gap-3 px-2 grid-cols-[16px_minmax(0,1fr)_minmax(0,1.2fr)] @min-[620px]:grid-cols-[16px_minmax(0,1fr)_minmax(0,1.2fr)_112px] @min-[800px]:grid-cols-[16px_minmax(0,1fr)_minmax(0,1.2fr)_minmax(0,0.8fr)_112px]'

const quiet =
  'truncate text-sm text-muted-foreground in-aria-selected:text-accent-foreground in-[[role=option]:hover]:text-accent-foreground'

function Row({ item }: { item: Item }) {
  if (item.kind === 'unreadable')
    return (
      <div className={columns}>
        <CircleAlert size={16} className="text-destructive-mark" aria-hidden />
        <span className="truncate">Can't be read</span>
        <Tooltip text={item.record.reason}>
          <span className={quiet}>{item.record.reason}</span>
        </Tooltip>
      </div>
    )
  if (item.kind === 'folder')
    return (
      <div className={columns}>
        <FolderIcon size={16} aria-hidden />
        <bdi className="truncate font-medium">{item.folder.name}</bdi>
        <span className={quiet}>{item.count === 1 ? '1 host' : `${item.count} hosts`}</span>
      </div>
    )
  const { host } = item
  return (
    <div className={columns}>
      <HostIcon os={host.os} />
      <span className="flex min-w-0 items-center gap-1.5">
        <bdi className="truncate font-medium">{host.name}</bdi>
        {host.favorite && <Star size={12} className="shrink-0" fill="currentColor" aria-label="Favourite" />}
      </span>
      <span className={quiet + ' font-mono'}>{addressText(host)}</span>
      <span className={quiet + ' hidden @min-[800px]:block'}>{host.tags?.join('  ')}</span>
      <span className={quiet + ' hidden text-right tabular-nums @min-[620px]:block'}>
        {host.lastUsedAt ? timeAgo(host.lastUsedAt) : ''}
      </span>
    </div>
  )
}
