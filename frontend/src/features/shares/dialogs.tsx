import { useEffect, useState } from 'react'

import { callCommand, errorText } from '@/bridge'
import { Button } from '@/ui/button'
import { ConfirmDialog } from '@/ui/confirm-dialog'
import { Dialog } from '@/ui/dialog'
import { Loading } from '@/ui/empty-state'
import { ErrorLine } from '@/ui/error-line'
import { EmailField } from '@/ui/field'
import { useDialogState } from '@/ui/use-dialog-state'
import { listed } from '@/ui/words'

import { signInIdOf } from '../hosts/sign-in-id'
import { useHosts } from '../hosts/store'
import { useVault } from '../records/vault-store'
import { isEmail, normalEmail } from '../server/auth'
import { currentRun } from '../sync/engine'
import { prepareKeys } from '../transparency/own-keys'
import { nameOf } from './entries'
import { rowToShare } from './owner'
import { currentShares } from './refresh'
import { useShares, type Sent, type Sharing } from './store'

const close = () => useShares.setState({ sharing: undefined, removing: undefined })

const statusNames = { invited: 'Invited', accepted: 'Waiting for you', active: 'Has access' }

export default function ShareDialogs() {
  const { sharing, removing } = useShares()
  if (sharing) return <ShareDialog entry={sharing} />
  return (
    removing && (
      <ConfirmDialog
        title={
          <>
            Remove <bdi>{removing.name}</bdi>?
          </>
        }
        description={`It goes from your devices. ${removing.owner} keeps it, and can share it again.`}
        action="Remove"
        onConfirm={() => currentShares().remove(removing.id)}
        onClose={close}
      />
    )
  )
}

/** What a host needs for connecting. */
function neededBy(entryId: string): string[] {
  const host = useHosts.getState().hosts.get(entryId)
  if (!host) return []
  const signInId = signInIdOf(host)
  const keyOfIdentity = useVault.getState().entries.get(signInId ?? '')?.sshKeyId
  return [signInId, keyOfIdentity, ...(host.jumpHostIds ?? [])].flatMap(id => (id && nameOf(id) ? id : []))
}

const namesOf = (ids: readonly string[]) => listed(ids.map(id => nameOf(id) ?? ''))

/** For those with whom the host is no longer shared: what it needs was shared on its own, and they still have that. */
function useLeftOver(entryId: string, needed: readonly string[]) {
  const { ended, sent } = useShares()
  const has = (id: string, email: string) =>
    sent.some(one => one.entryId === id && one.shares.some(share => share.email === email))
  const emails = new Set(ended.filter(one => one.entryId === entryId).map(({ email }) => email))
  return [...emails]
    .filter(email => !has(entryId, email))
    .map(email => ({ email, ids: needed.filter(id => has(id, email)) }))
    .filter(({ ids }) => ids.length > 0)
}

/**
 * Whether the server keeps a key transparency log, without which nothing can be shared. `failure` is any other reason
 * why this entry can't be shared.
 */
function useHasLog(entry: Sharing) {
  const [state, setState] = useState<{ hasLog?: boolean; failure?: string }>({})
  useEffect(() => {
    const run = currentRun()
    prepareKeys(run)
      .then(() => callCommand('km_kt_log_pinned', { userId: run.userId }))
      .then(async hasLog => {
        if (hasLog) await rowToShare(entry)
        return hasLog
      })
      .then(
        hasLog => setState({ hasLog }),
        failure => setState({ failure: errorText(failure) }),
      )
  }, [])
  return state
}

function ShareDialog({ entry }: { entry: Sharing }) {
  const { entryId } = entry
  const { hasLog, failure } = useHasLog(entry)
  const shares = useShares(({ sent }) => sent.find(one => one.entryId === entryId)?.shares) ?? []
  const entryFailure = useShares(({ failures }) => failures.get(entryId))
  const [email, setEmail] = useState('')
  const { saving, error, handleSubmit } = useDialogState({ isOpen: true })
  const needed = neededBy(entryId)
  const leftOver = useLeftOver(entryId, needed)
  return (
    <Dialog
      open
      onOpenChange={close}
      title={
        <>
          Share <bdi>{nameOf(entryId)}</bdi>
        </>
      }
      description={hasLog === false && 'Sharing needs a server with a key transparency log.'}
      error={error || failure || entryFailure}
      onSubmit={() =>
        handleSubmit(() =>
          currentShares()
            .share(entry, normalEmail(email))
            .then(() => setEmail('')),
        )
      }
      buttons={
        <>
          <Button onClick={close}>Done</Button>
          {hasLog && (
            <Button type="submit" variant="primary" busy={saving} disabled={!isEmail(email)}>
              Share
            </Button>
          )}
        </>
      }
    >
      {hasLog === undefined && !failure && <Loading />}
      {hasLog && shares.length > 0 && (
        <ul aria-label="Shared with" className="divide-y divide-border rounded-md border border-border">
          {shares.map(share => (
            <Person key={share.id} entry={entry} share={share} />
          ))}
        </ul>
      )}
      {leftOver.map(({ email, ids }) => (
        <p key={email}>
          Still shared: {email} has {namesOf(ids)}.
        </p>
      ))}
      {hasLog && (
        <EmailField
          autoFocus
          value={email}
          onChange={setEmail}
          hint={needed.length > 0 && `Share these too, or they can't connect: ${namesOf(needed)}`}
        />
      )}
    </Dialog>
  )
}

function Person({ entry, share: { id, email, status } }: { entry: Sharing; share: Sent['shares'][number] }) {
  const refusal = useShares(({ failures }) => (status === 'accepted' ? failures.get(id) : undefined))
  const { saving, error, handleSubmit } = useDialogState({ isOpen: true })
  return (
    <li aria-label={email} className="flex items-center gap-3 py-2 pr-2 pl-3">
      <div className="min-w-0 grow wrap-anywhere">
        <p className="font-medium">{email}</p>
        <p className="text-sm text-muted-foreground">{statusNames[status]}</p>
        {(error || refusal) && <ErrorLine>{error || refusal}</ErrorLine>}
      </div>
      <Button busy={saving} onClick={() => handleSubmit(() => currentShares().stopSharing(entry, id))}>
        Stop sharing
      </Button>
    </li>
  )
}
