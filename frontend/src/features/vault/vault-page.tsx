import { CircleAlert, Copy, Download, KeyRound, Pencil, Plus, Search, Trash2, UserRound } from 'lucide-react'
import { useMemo, useState } from 'react'

import { callCommand } from '@/bridge'
import { Button } from '@/ui/button'
import { classes } from '@/ui/classes'
import { ConfirmDialog } from '@/ui/confirm-dialog'
import { EmptyState, Loading } from '@/ui/empty-state'
import type { MenuEntries } from '@/ui/menu'
import { reportFailure, toast } from '@/ui/notices'
import { RecordList } from '@/ui/record-list'
import { SearchField } from '@/ui/search-field'

import { byName } from '../hosts/search'
import { useHosts } from '../hosts/store'
import { IdentityDialog } from './identity-dialog'
import { KeyDetails, NewKeyDialog } from './key-dialogs'
import { loadVault, removeEntries, useVault, type Entry, type EntryType } from './store'

const kinds = {
  'ssh-key': {
    label: 'SSH keys',
    icon: KeyRound,
    none: 'No keys yet',
    hint: 'Generate a key, or add one you have.',
    create: 'New key',
    failure: 'Could not read your keys',
  },
  identity: {
    label: 'Identities',
    icon: UserRound,
    none: 'No identities yet',
    hint: 'A user name with its password or key, for many hosts.',
    create: 'New identity',
    failure: 'Could not read your identities',
  },
} as const

type Item = { key: string; entry: Entry } | { key: string; reason: string }

/** The keys and identities with which hosts are signed in to. */
export function VaultPage() {
  const { status, error, entries, unreadable } = useVault()
  const [type, setType] = useState<EntryType>('ssh-key')
  const [text, setText] = useState('')
  const [active, setActive] = useState<string | null>(null)
  const [selected, setSelected] = useState<ReadonlySet<string>>(new Set())
  const [open, setOpen] = useState<'new' | Entry>()
  const [removing, setRemoving] = useState<Pick<Entry, 'entryId' | 'entryType' | 'label'>[]>()
  const kind = kinds[type]

  const items = useMemo<Item[]>(() => {
    const words = text.toLowerCase().split(/\s+/).filter(Boolean)
    const found = [...entries.values()]
      .filter(entry => entry.entryType === type)
      .filter(({ label, username, fingerprint, keyType }) => {
        const all = [label, username, fingerprint, keyType].join(' ').toLowerCase()
        return words.every(word => all.includes(word))
      })
      .toSorted((a, b) => byName(a.label, b.label))
    return [
      ...found.map(entry => ({ key: entry.entryId, entry })),
      ...(words.length ? [] : unreadable.filter(({ entryType }) => entryType === type)).map(
        ({ id, reason }) => ({
          key: id,
          reason,
        }),
      ),
    ]
  }, [entries, unreadable, type, text])

  const chosen = (item: Item) => {
    const keys = selected.has(item.key) ? selected : new Set([item.key])
    return items
      .filter(({ key }) => keys.has(key))
      .map(item => ({
        entryId: item.key,
        entryType: type,
        label: 'entry' in item ? item.entry.label : 'this entry',
      }))
  }

  const menuOf = (item: Item): MenuEntries => [
    'entry' in item && {
      label: 'Open',
      icon: Pencil,
      shortcut: 'Enter',
      onSelect: () => setOpen(item.entry),
    },
    'entry' in item &&
      type === 'ssh-key' && {
        label: 'Copy public key',
        icon: Copy,
        onSelect: () =>
          void copyPublicKey(item.entry).catch(reportFailure('Could not copy to the clipboard')),
      },
    'entry' in item &&
      type === 'ssh-key' && {
        label: 'Export',
        icon: Download,
        onSelect: () => void exportKey(item.entry).catch(reportFailure('Could not export the key')),
      },
    'line',
    {
      label: 'Delete',
      icon: Trash2,
      shortcut: 'Delete',
      danger: true,
      onSelect: () => setRemoving(chosen(item)),
    },
  ]

  const create = (
    <Button variant="primary" onClick={() => setOpen('new')}>
      {kind.create}
    </Button>
  )
  return (
    <section aria-label="Vault" className="@container flex h-full min-h-0 flex-col">
      <header className="flex items-center gap-2 px-4 pt-4 pb-3 @min-[800px]:px-6">
        <div role="tablist" aria-label="What is in the vault" className="flex grow gap-1">
          {(Object.keys(kinds) as EntryType[]).map(name => (
            <button
              key={name}
              type="button"
              role="tab"
              aria-selected={name === type}
              onClick={() => setType(name)}
              className={classes(
                'rounded-sm px-1 py-0.5 text-lg font-semibold',
                name === type ? '' : 'text-muted-foreground hover:text-foreground',
              )}
            >
              {kinds[name].label}
            </button>
          ))}
        </div>
        <SearchField
          className="w-64 min-w-32"
          aria-label={`Search ${kind.label}`}
          placeholder="Search"
          value={text}
          onChange={event => setText(event.target.value)}
        />
        <Button variant="primary" icon={Plus} onClick={() => setOpen('new')}>
          {kind.create}
        </Button>
      </header>
      {status === 'loading' ? (
        <Loading text="Opening your vault" />
      ) : status === 'failed' ? (
        <EmptyState
          icon={CircleAlert}
          title={kind.failure}
          text={error}
          action={<Button onClick={() => void loadVault()}>Try again</Button>}
        />
      ) : items.length > 0 ? (
        <RecordList
          label={kind.label}
          className="px-2 @min-[800px]:px-4"
          items={items}
          keyOf={item => item.key}
          active={active}
          selected={selected}
          onSelect={(active, selected) => {
            setActive(active)
            setSelected(selected)
          }}
          onOpen={item => 'entry' in item && setOpen(item.entry)}
          menuOf={menuOf}
          onKey={(event, item) => {
            if (event.key === 'Delete' && item) setRemoving(chosen(item))
            if (event.key === 'F2' && item && 'entry' in item) setOpen(item.entry)
          }}
          render={item => <Row item={item} />}
        />
      ) : text.trim() ? (
        <EmptyState icon={Search} title={`Nothing matches "${text.trim()}".`} action={create} />
      ) : (
        <EmptyState icon={kind.icon} title={kind.none} text={kind.hint} action={create} />
      )}
      {open === 'new' && type === 'ssh-key' && <NewKeyDialog onClose={() => setOpen(undefined)} />}
      {open && open !== 'new' && open.entryType === 'ssh-key' && (
        <KeyDetails entry={open} onExport={exportKey} onClose={() => setOpen(undefined)} />
      )}
      {open && (open === 'new' ? type === 'identity' : open.entryType === 'identity') && (
        <IdentityDialog entry={open === 'new' ? undefined : open} onClose={() => setOpen(undefined)} />
      )}
      {removing && <DeleteEntries entries={removing} onClose={() => setRemoving(undefined)} />}
    </section>
  )
}

const quiet = 'truncate text-sm text-muted-foreground in-aria-selected:text-accent-foreground'

function Row({ item }: { item: Item }) {
  const columns = 'grid h-full grid-cols-[16px_minmax(0,1fr)_minmax(0,1fr)_80px] items-center gap-3 px-2'
  if (!('entry' in item))
    return (
      <div className={columns}>
        <CircleAlert size={16} className="text-destructive-mark" aria-hidden />
        <span>Can't be read</span>
        <span className={quiet}>{item.reason}</span>
      </div>
    )
  const { label, entryType, fingerprint, keyType, username } = item.entry
  const Icon = kinds[entryType].icon
  return (
    <div className={columns}>
      <Icon size={16} aria-hidden />
      <bdi className="truncate font-medium">{label}</bdi>
      <span className={classes(quiet, fingerprint && 'font-mono')}>{fingerprint ?? username}</span>
      <span className={quiet}>{keyType}</span>
    </div>
  )
}

async function copyPublicKey({ entryId }: Entry) {
  const { publicKey } = await callCommand('vm_get_entry_data', { entryId, includeSensitive: false })
  await callCommand('plugin:clipboard-manager|write_text', { text: publicKey ?? '' })
  toast.success('Public key copied')
}

/** The web view puts what is downloaded into the user's folder for that. */
async function exportKey({ entryId, label }: Entry) {
  const { data, filename } = await callCommand('vm_export_key_bundle', { entryId })
  const bytes = Uint8Array.fromBase64(data)
  const link = document.createElement('a')
  link.href = URL.createObjectURL(new Blob([bytes], { type: 'application/zip' }))
  link.download = filename || `${label}.zip`
  link.click()
  setTimeout(() => URL.revokeObjectURL(link.href), 60_000)
}

function DeleteEntries({
  entries,
  onClose,
}: {
  entries: Pick<Entry, 'entryId' | 'entryType' | 'label'>[]
  onClose: () => void
}) {
  const ids = new Set(entries.map(({ entryId }) => entryId))
  const hosts = useHosts(({ hosts }) => hosts)
  const users = [...hosts.values()].filter(
    host => ids.has(host.sshKeyId ?? '') || ids.has(host.identityId ?? ''),
  )
  return (
    <ConfirmDialog
      title={entries.length > 1 ? `Delete ${entries.length} entries?` : `Delete ${entries[0]?.label}?`}
      description={
        users.length > 0
          ? `${users
              .slice(0, 5)
              .map(({ name }) => name)
              .join(
                ', ',
              )}${users.length > 5 ? ` and ${users.length - 5} more` : ''} can no longer be signed in to with it.`
          : 'This can not be undone.'
      }
      action="Delete"
      onConfirm={() => removeEntries(entries)}
      onClose={onClose}
    />
  )
}
