import { Fragment, useEffect, useReducer, useState } from 'react'

import { errorText, listenEvent, useSubscription } from '@/bridge'
import { Button } from '@/ui/button'
import { ConfirmDialog } from '@/ui/confirm-dialog'
import { ErrorLine } from '@/ui/error-line'
import { reportFailure } from '@/ui/notices'
import { dayAndTime, timeAgo } from '@/ui/time'
import { useDialogState } from '@/ui/use-dialog-state'
import { counted } from '@/ui/words'

import { mayLackKey, vaultName } from '../account/team-store'
import { currentRun, syncNow } from './engine'
import {
  deletesEntry,
  discardCopy,
  effectOf,
  inspect,
  listKeptCopies,
  nameOf,
  restoreCopy,
  type Effect,
  type Inspected,
  type KeptCopy,
} from './kept-copies'
import { lostNames } from './lost-names'
import { recount, useSyncStatus } from './status'

const nouns = {
  host: 'Host',
  folder: 'Folder',
  vault_key: 'SSH key',
  identity: 'Identity',
  fingerprint: 'Fingerprint',
}

const reasons = {
  conflict: 'Changed on another device first',
  server_behind: 'The server no longer has this version',
  replaced: 'Replaced by a copy that was restored',
}

export function KeptCopyList() {
  const count = useSyncStatus(({ kept, replaced }) => kept + replaced)
  const [copies, setCopies] = useState<KeptCopy[]>([])
  const [readings, readAnew] = useReducer((count: number) => count + 1, 0)
  // When a team gets a new key, its copies are wrapped under that, and some open that didn't before.
  useSubscription(() => listenEvent('teams-changed', readAnew), [])
  useEffect(() => {
    let isLatest = true
    if (count === 0) return setCopies([])
    listKeptCopies(currentRun()).then(
      found => isLatest && setCopies(found),
      reportFailure('Could not read the kept copies'),
    )
    return () => void (isLatest = false)
  }, [count, readings])
  if (count === 0)
    return <p className="text-muted-foreground">None. A change that the server does not take is kept here.</p>
  return (
    <ul className="divide-y divide-border rounded-md border border-border">
      {copies.map(copy => (
        <Copy key={`${copy.table} ${copy.id}`} copy={copy} onDecided={readAnew} />
      ))}
    </ul>
  )
}

function Copy({ copy, onDecided }: { copy: KeptCopy; onDecided: () => void }) {
  const [inspected, setInspected] = useState<Inspected>()
  const fault = (reason: string) => ({ reason, lacksKey: mayLackKey(JSON.parse(copy.payload).teamId) })
  const [unreadable, setUnreadable] = useState<ReturnType<typeof fault> | undefined>(() => fault(''))
  const [lost, setLost] = useState<Awaited<ReturnType<typeof lostNames>>>()
  const [asked, ask] = useState<{ deletesEntry: boolean } | { effect: Effect }>()
  const { saving, error, handleSubmit } = useDialogState({ isOpen: true })
  useEffect(
    () =>
      void inspect(copy).then(
        found => {
          setInspected(found)
          setUnreadable(undefined)
        },
        async failure => {
          setLost(await lostNames(currentRun(), copy).catch(() => undefined))
          setUnreadable(fault(errorText(failure)))
        },
      ),
    [copy],
  )
  const name = inspected ? nameOf(inspected) : (lost?.name ?? nouns[copy.entityType])
  const decide = async (how: typeof discardCopy) => {
    const run = currentRun()
    await how(run, copy)
    await recount(run)
    onDecided()
    void syncNow()
  }
  const restoreWith = (effect: Effect) => decide((run, copy) => restoreCopy(run, copy, effect))
  const restore = async () => {
    const effect = await effectOf(copy)
    if (effect.newReaders || effect.replaced) ask({ effect })
    else await restoreWith(effect)
  }
  /** What was asked about has changed when the answer is refused, so the question comes anew. */
  const confirm = (effect: Effect) =>
    restoreWith(effect).catch(async failure => {
      ask({ effect: await effectOf(copy) })
      throw failure
    })
  const askToDiscard = async () => ask({ deletesEntry: await deletesEntry(currentRun(), copy) })
  const close = () => ask(undefined)
  return (
    <li aria-label={name} className="flex flex-col gap-2 p-3">
      <div className="flex items-start gap-2">
        <div className="min-w-0 grow wrap-anywhere">
          <p className="font-medium">
            <bdi>{name}</bdi>
          </p>
          <p className="text-sm text-muted-foreground">
            {nouns[copy.entityType]} · {timeAgo(copy.keptAt)} ·{' '}
            {copy.operation === 'delete' && 'Not deleted: '}
            {lost
              ? `You are no longer in ${lost.team}`
              : copy.reason === 'refused'
                ? copy.lastError
                : reasons[copy.reason]}
          </p>
        </div>
        {copy.operation === 'put' && !lost && (
          <Button disabled={!inspected} busy={saving} onClick={() => handleSubmit(restore)}>
            Restore
          </Button>
        )}
        {!unreadable?.lacksKey && (
          <Button variant="ghost" onClick={() => handleSubmit(askToDiscard)}>
            Discard
          </Button>
        )}
      </div>
      {inspected && <Details inspected={inspected} />}
      {lost && <p>It can't be opened without the team's key, so only if you are invited there again.</p>}
      <ErrorLine>{error || (!lost && unreadable?.reason)}</ErrorLine>
      {asked && 'deletesEntry' in asked && (
        <ConfirmDialog
          title={
            <>
              Discard this copy of <bdi>{name}</bdi>?
            </>
          }
          description={`${asked.deletesEntry ? 'The team never got this entry, so it is deleted.' : 'The entry stays as it is now.'} This can't be undone.`}
          action="Discard copy"
          onConfirm={() => decide(discardCopy)}
          onClose={close}
        />
      )}
      {asked && 'effect' in asked && (
        <ConfirmDialog
          title={
            <>
              Restore <bdi>{name}</bdi>
              {asked.effect.newReaders && (
                <>
                  {' '}
                  in <bdi>{vaultName(asked.effect.newReaders)}</bdi>
                </>
              )}
              ?
            </>
          }
          description={describe(asked.effect, copy)}
          action="Restore"
          onConfirm={() => confirm(asked.effect)}
          onClose={close}
        />
      )}
    </li>
  )
}

function describe({ newReaders, replaced }: Effect, { entityType }: KeptCopy): string {
  const readers =
    entityType === 'host'
      ? 'It has moved there, so everybody in that team will see this version. A sign-in of your own stays with you.'
      : 'It has moved there, so everybody in that team can use this version.'
  const loss =
    replaced &&
    `On all devices it takes the place of the version of ${dayAndTime(replaced.updatedAt)}, which becomes a kept copy here.`
  return [newReaders && readers, loss].filter(Boolean).join(' ')
}

function factsOf({ kind, data }: Inspected): Record<string, string | undefined> {
  if (kind === 'host') {
    const { host, port, username, tags } = data.metadata
    return { Address: `${host}:${port}`, User: username, Tags: tags?.join(', ') }
  }
  if (kind === 'vaultEntry') return { User: data.metadata.username, Fingerprint: data.metadata.fingerprint }
  if (kind === 'fingerprint')
    return { Port: String(data.metadata.port), Fingerprint: data.metadata.fingerprint }
  return {}
}

function Details({ inspected }: { inspected: Inspected }) {
  const withheld = inspected.data.withheld.map(({ label, reason, length }) => [
    label,
    length === undefined
      ? reason
      : `${'•'.repeat(Math.min(length, 64))} ${counted(length, 'character')}, ${reason}`,
  ])
  return (
    <dl className="grid grid-cols-[6rem_minmax(0,1fr)] gap-x-3 text-sm empty:hidden">
      {[...Object.entries(factsOf(inspected)), ...withheld].map(
        ([label, value]) =>
          value && (
            <Fragment key={label}>
              <dt className="text-muted-foreground">{label}</dt>
              <dd className="wrap-anywhere select-text">{value}</dd>
            </Fragment>
          ),
      )}
    </dl>
  )
}
