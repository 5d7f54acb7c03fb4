import { Fingerprint, Trash2 } from 'lucide-react'
import { useMemo, useState } from 'react'

import type { FingerprintInfo } from '@/bridge/commands.gen'
import {
  loadFingerprints,
  nameOf,
  removeFingerprints,
  useFingerprints,
  wasSeenLately,
} from '@/features/fingerprints/store'
import { wordsOf } from '@/features/hosts/search'
import { forgetHostKey } from '@/features/hosts/store'
import { UnreadableRecord } from '@/features/records/unreadable-record'
import { classes } from '@/ui/classes'
import { ConfirmDialog } from '@/ui/confirm-dialog'
import { CutText } from '@/ui/cut-text'
import { EmptyState, NoItems } from '@/ui/empty-state'
import { ListPage, quietLook } from '@/ui/list-page'
import { TimeAgo } from '@/ui/time-ago'
import { useSelection } from '@/ui/use-selection'
import { inNameOrder } from '@/ui/name-order'
import { canDiscard, liesInVault, useCurrentVault } from '@/features/account/team-store'

type Item = { id: string; known?: FingerprintInfo; reason?: string }

const keyTypeOf = ({ hostKeyType, algorithm }: FingerprintInfo) => hostKeyType ?? algorithm

/** The host keys that the account has trusted. */
export default function FingerprintsPage() {
  const [text, setText] = useState('')
  const [removing, askToRemove] = useState<Item[]>()
  const items = useItems(text)
  const selection = useSelection(items)
  const { teamId, isWritable } = useCurrentVault()
  const canRemove = isWritable && (selection.chosen.every(({ known }) => known) || canDiscard(teamId))
  const remove = () => canRemove && askToRemove(selection.chosen)
  return (
    <>
      <ListPage
        label="Fingerprints"
        heading={<h1 className="grow text-lg font-semibold">Fingerprints</h1>}
        search={{ label: 'Search fingerprints', text, onChange: setText }}
        actions={null}
        items={items}
        placeholder={<NoFingerprints wanted={text.trim()} />}
        selection={selection}
        render={item =>
          item.known ? (
            <Row known={item.known} />
          ) : (
            <UnreadableRecord
              teamId={teamId}
              reason={item.reason ?? ''}
              onDelete={() => askToRemove([item])}
            />
          )
        }
        menuOf={() => [
          canRemove && { label: 'Remove', icon: Trash2, shortcut: 'Delete', danger: true, onSelect: remove },
        ]}
        actionsOf={() => []}
        onOpen={() => {}}
        onEdit={() => {}}
        onDelete={remove}
      />
      {removing && <RemoveDialog items={removing} onClose={() => askToRemove(undefined)} />}
    </>
  )
}

function useItems(text: string): Item[] {
  const { fingerprints, unreadable } = useFingerprints()
  const { teamId } = useCurrentVault()
  return useMemo(() => {
    const words = wordsOf(text)
    const matches = (known: FingerprintInfo) => {
      const all = [known.hostname, known.port, known.hostName, keyTypeOf(known), known.fingerprint]
        .join(' ')
        .toLowerCase()
      return words.every(word => all.includes(word))
    }
    return [
      ...inNameOrder(
        [...fingerprints.values()].filter(known => liesInVault(known.teamId, teamId) && matches(known)),
        nameOf,
      ).map(known => ({ id: known.id, known })),
      ...unreadable
        .filter(record => words.length === 0 && liesInVault(record.teamId, teamId))
        .map(({ id, reason }) => ({ id, reason })),
    ]
  }, [fingerprints, unreadable, text, teamId])
}

const day = new Intl.DateTimeFormat('en-GB', { dateStyle: 'medium' })

function Row({ known }: { known: FingerprintInfo }) {
  return (
    <div className="grid h-full grid-cols-[16px_minmax(0,1fr)_minmax(0,1.4fr)] items-center gap-3 px-2 @min-[620px]:grid-cols-[16px_minmax(0,1fr)_minmax(0,1.4fr)_9.5rem]">
      <Fingerprint size={16} aria-hidden />
      <div className="min-w-0 leading-4">
        <CutText className="font-terminal font-medium">{known.hostname}</CutText>
        <p className={classes(quietLook, 'truncate leading-4')}>
          Port {known.port} · {keyTypeOf(known)}
        </p>
      </div>
      <CutText className={classes(quietLook, 'font-terminal')}>{known.fingerprint}</CutText>
      <div className={classes(quietLook, 'hidden text-right leading-4 whitespace-nowrap @min-[620px]:block')}>
        {known.firstSeen > 0 && <p>First seen {day.format(known.firstSeen)}</p>}
        {known.lastSeen > 0 && (
          <p>Last seen {wasSeenLately(known) ? 'in the last day' : <TimeAgo time={known.lastSeen} />}</p>
        )}
      </div>
    </div>
  )
}

function RemoveDialog({ items, onClose }: { items: Item[]; onClose: () => void }) {
  const remove = async () => {
    // Connections stop trusting the key before its record leaves the list: if a step fails, no key stays trusted that
    // the list doesn't show.
    for (const { known } of items) if (known) await forgetHostKey({ ...known, host: known.hostname })
    await removeFingerprints(items.map(({ id }) => id))
  }
  const isOne = items.length === 1
  return (
    <ConfirmDialog
      title={
        isOne ? (
          <>
            Remove the fingerprint of <bdi>{items[0]!.known?.hostname ?? 'this server'}</bdi>?
          </>
        ) : (
          `Remove ${items.length} fingerprints?`
        )
      }
      description={`The next connection meets ${isOne ? 'the server as a stranger' : 'these servers as strangers'}.`}
      action="Remove"
      onConfirm={remove}
      onClose={onClose}
    />
  )
}

function NoFingerprints({ wanted }: { wanted: string }) {
  return (
    <NoItems noun="fingerprints" list={useFingerprints()} onReload={loadFingerprints} wanted={wanted}>
      <EmptyState
        icon={Fingerprint}
        title="No fingerprints yet"
        text="They appear when you trust a server."
      />
    </NoItems>
  )
}
