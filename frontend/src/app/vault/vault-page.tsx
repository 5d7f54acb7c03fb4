import { Download, KeyRound, Pencil, Plus, Trash2, Usb, UserRound } from 'lucide-react'
import { Tabs } from 'radix-ui'
import { useEffect, useMemo, useRef, useState } from 'react'
import { useLocation } from 'react-router'

import { listenWindowEvent, useSubscription } from '@/bridge'
import { Button } from '@/ui/button'
import { classes } from '@/ui/classes'
import { CutText } from '@/ui/cut-text'
import { EmptyState, NoItems } from '@/ui/empty-state'
import { focusPageNext } from '@/ui/focus'
import { LastCell, ListPage, quietLook, rowLook, TagsCell } from '@/ui/list-page'
import type { MenuEntries } from '@/ui/menu'
import { useSelection } from '@/ui/use-selection'

import { inNameOrder } from '@/ui/name-order'
import { copyItems } from '@/features/copying/menu'
import { setDragged } from '@/features/hosts/moving'
import { wordsOf } from '@/features/hosts/search'
import { shownIds } from '../copying'
import { DeleteDialog } from './delete-dialog'
import { IdentityDialog } from '@/features/vault/identity-dialog'
import { KeyDetails } from './key-details'
import { copying } from '@/features/vault/copying'
import { exportKey, keyTypeName } from '@/features/vault/keys'
import { NewKeyDialog } from '@/features/vault/new-key-dialog'
import { UnreadableRecord } from '@/features/records/unreadable-record'
import { kindOf, loadVault, useVault, type Entry, type EntryType } from '@/features/records/vault-store'
import {
  canDiscard,
  canWrite,
  liesInVault,
  useCurrentVault,
  useTeamStore,
} from '@/features/account/team-store'
import { shareItem } from '@/features/shares/menu'

const kinds = {
  'ssh-key': {
    label: 'SSH keys',
    noun: 'keys',
    icon: KeyRound,
    hint: 'Generate a key, or add one you have.',
    create: 'New key',
  },
  identity: {
    label: 'Identities',
    noun: 'identities',
    icon: UserRound,
    hint: 'A user name with its password or key, for many hosts.',
    create: 'New identity',
  },
} as const

type Item = { id: string; teamId?: string | null; entry?: Entry; reason?: string }

/** With the vault and the kind that were shown when the dialog opened: a notice can show others meanwhile. */
type Asking =
  | { kind: 'new key'; vault: string | null; dropped?: { path: string } }
  | { kind: 'ssh-key'; entry: Entry }
  | { kind: 'identity'; vault: string | null; entry?: Entry }
  | { kind: 'delete'; type: EntryType; ids: string[] }

/** The keys and identities with which hosts are signed in to. */
export function VaultPage() {
  const [type, setType] = useState<EntryType>('ssh-key')
  const [text, setText] = useState('')
  const [asking, ask] = useState<Asking>()
  const page = useRef<HTMLDivElement>(null)
  const items = useItems(type, text)
  const selection = useSelection(items)
  const kind = kinds[type]
  const { teamId: vault, isWritable } = useCurrentVault()
  const hasTeams = useTeamStore(({ teams }) => teams.length > 0)
  const canChange = selection.chosen.every(({ teamId, entry }) => (entry ? canWrite : canDiscard)(teamId))

  useSubscription(
    () =>
      listenWindowEvent(
        'window-drag-drop',
        ({
          payload: {
            paths: [path],
          },
        }) => {
          // While a terminal covers this page, the dropped files are for the terminal.
          const vault = useTeamStore.getState().currentTeamId
          if (!path || !page.current?.offsetParent || !canWrite(vault)) return
          ask(asking => asking ?? { kind: 'new key', vault, dropped: { path } })
        },
      ),
    [],
  )

  const { key: visit, state } = useLocation()
  useEffect(() => {
    const ids = shownIds(state)
    const shown = useVault.getState().entries.get(ids[0] ?? '')
    if (!shown) return
    setType(shown.entryType)
    setText('')
    selection.select(shown.entryId, new Set(ids))
  }, [visit])

  const show = ({ entryType, entryId }: Entry) => {
    setType(entryType)
    setText('')
    selection.select(entryId)
    focusPageNext()
  }
  const create = () => ask({ kind: type === 'ssh-key' ? 'new key' : 'identity', vault })
  const open = ({ entry }: Item) => entry && canChange && ask({ kind: entry.entryType, vault, entry })
  const remove = () => canChange && ask({ kind: 'delete', type, ids: [...selection.ids] })
  const close = () => ask(undefined)

  const menuOf = (item: Item): MenuEntries => {
    const isOne = item.entry !== undefined && selection.chosen.length === 1
    const isKey = isOne && type === 'ssh-key'
    return [
      isOne &&
        canChange && {
          label: isKey ? 'Details' : 'Edit',
          icon: Pencil,
          shortcut: 'Enter',
          onSelect: () => open(item),
        },
      ...(isOne ? actionsOf(item) : []),
      isKey && { label: 'Export', icon: Download, onSelect: () => void exportKey(item.id) },
      // Not next to the public key: a slip would put the private one on a server.
      isKey && kindOf(item.entry!) === 'ssh-key' && copying(item.id, 'privateKey'),
      isOne && shareItem(type, item.id, item.entry!.label, item.entry!),
      ...copyItems(
        readable(selection.chosen),
        selection.chosen.map(({ teamId }) => teamId),
      ),
      'line',
      canChange && { label: 'Delete', icon: Trash2, shortcut: 'Delete', danger: true, onSelect: remove },
    ]
  }

  return (
    <div ref={page} className="h-full">
      <ListPage
        label="Vault"
        listLabel={kind.label}
        heading={<KindTabs type={type} onChange={setType} />}
        search={{ label: `Search ${kind.noun}`, text, onChange: setText }}
        actions={
          isWritable && (
            <Button variant="primary" icon={Plus} className="w-32" onClick={create}>
              {kind.create}
            </Button>
          )
        }
        items={items}
        placeholder={<NoEntries type={type} wanted={text.trim()} onNew={isWritable ? create : undefined} />}
        selection={selection}
        render={({ id, teamId, entry, reason = '' }) =>
          entry ? (
            <Row entry={entry} />
          ) : (
            <UnreadableRecord
              teamId={teamId}
              reason={reason}
              onDelete={() => ask({ kind: 'delete', type, ids: [id] })}
            />
          )
        }
        menuOf={menuOf}
        actionsOf={actionsOf}
        onOpen={open}
        onEdit={open}
        onDelete={remove}
        onDrag={hasTeams ? isDragging => setDragged(isDragging ? readable(selection.chosen) : []) : undefined}
      />
      {asking?.kind === 'new key' && (
        <NewKeyDialog vault={asking.vault} dropped={asking.dropped} onAdded={show} onClose={close} />
      )}
      {asking?.kind === 'ssh-key' && <KeyDetails entry={asking.entry} onClose={close} />}
      {asking?.kind === 'identity' && (
        <IdentityDialog vault={asking.vault} entry={asking.entry} onAdded={show} onClose={close} />
      )}
      {asking?.kind === 'delete' && <DeleteDialog type={asking.type} ids={asking.ids} onClose={close} />}
    </div>
  )
}

const readable = (items: readonly Item[]) => items.flatMap(({ id, entry }) => (entry ? id : []))

function actionsOf({ id, entry }: Item) {
  if (!entry) return []
  return entry.entryType === 'identity'
    ? [copying(id, 'username'), copying(id, 'password')]
    : [copying(id, 'publicKey')]
}

/** The entries that contain every word of the search. Names that begin with the first word come first. */
function useItems(type: EntryType, text: string): Item[] {
  const { entries, unreadable } = useVault()
  const { teamId } = useCurrentVault()
  return useMemo(() => {
    const words = wordsOf(text)
    const matches = ({ label, username, fingerprint, keyType, tags = [] }: Entry) => {
      const all = [label, username, fingerprint, keyType, ...tags].join(' ').toLowerCase()
      return words.every(word => all.includes(word))
    }
    const found = [...entries.values()].filter(
      entry => entry.entryType === type && liesInVault(entry.teamId, teamId) && matches(entry),
    )
    const rankOf = ({ label, share }: Entry) =>
      (share ? 2 : 0) + (label.toLowerCase().startsWith(words[0] ?? '') ? 0 : 1)
    return [
      ...inNameOrder(found, ({ label }) => label)
        .map(entry => ({ id: entry.entryId, teamId: entry.teamId, entry, rank: rankOf(entry) }))
        .toSorted((a, b) => a.rank - b.rank),
      ...unreadable
        .filter(
          record => record.entryType === type && liesInVault(record.teamId, teamId) && words.length === 0,
        )
        .map(({ id, reason, teamId }) => ({ id, teamId, reason })),
    ]
  }, [entries, unreadable, type, text, teamId])
}

function KindTabs({ type, onChange }: { type: EntryType; onChange: (type: EntryType) => void }) {
  return (
    <Tabs.Root value={type} onValueChange={type => onChange(type as EntryType)} className="grow">
      <Tabs.List aria-label="What is in the vault" className="flex gap-5">
        {Object.entries(kinds).map(([name, { label }]) => (
          <Tabs.Trigger
            key={name}
            value={name}
            aria-controls={undefined}
            className="border-y-2 border-transparent py-0.5 text-lg font-semibold whitespace-nowrap text-muted-foreground hover:text-foreground aria-selected:border-b-primary aria-selected:text-foreground"
          >
            {label}
          </Tabs.Trigger>
        ))}
      </Tabs.List>
    </Tabs.Root>
  )
}

function Row({ entry }: { entry: Entry }) {
  const Icon = kindOf(entry) === 'security-key' ? Usb : kinds[entry.entryType].icon
  const tags = entry.hasCertificate ? ['with a certificate'] : (entry.tags ?? [])
  return (
    <div className={rowLook}>
      <Icon size={16} aria-hidden />
      <span className="flex min-w-0 items-center gap-2">
        <CutText className="font-medium">{entry.label}</CutText>
        {entry.share && <CutText className={quietLook}>{`Shared with you by ${entry.share.owner}`}</CutText>}
      </span>
      <CutText
        className={classes(quietLook, 'font-terminal', tags.length === 0 && '@min-[860px]:col-span-2')}
      >
        {entry.fingerprint ?? entry.username ?? ''}
      </CutText>
      {tags.length > 0 && <TagsCell tags={tags} />}
      <LastCell>
        {entry.entryType === 'ssh-key' ? keyTypeName(entry.keyType) : entry.sshKeyId ? 'SSH key' : 'Password'}
      </LastCell>
    </div>
  )
}

function NoEntries({ type, wanted, onNew }: { type: EntryType; wanted: string; onNew?: () => void }) {
  const { noun, icon, hint, create } = kinds[type]
  return (
    <NoItems noun={noun} list={useVault()} onReload={loadVault} wanted={wanted}>
      <EmptyState
        icon={icon}
        title={`No ${noun} yet`}
        text={onNew && hint}
        action={
          onNew && (
            <Button variant="primary" onClick={onNew}>
              {create}
            </Button>
          )
        }
      />
    </NoItems>
  )
}
