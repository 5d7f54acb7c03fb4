import { RotateCw, Unplug } from 'lucide-react'
import { useEffect, useState } from 'react'
import { useNavigate } from 'react-router'

import { Button } from '@/ui/button'
import { EmptyState } from '@/ui/empty-state'
import { useDialogState } from '@/ui/use-dialog-state'

import { accountName, type Account } from '@/features/account/store'
import { listAccounts } from '@/features/account/vaults'
import { useCurrentServer } from '@/features/server/address'
import { useServerCompatibilityStore } from '@/features/server/compatibility'
import { useUpdateNow } from '@/features/updates/use-update-now'

import { SignInFrame } from '../sign-in-frame'
import { switchAccount } from './leaving'
import { switching, useClosingQuestion } from './open-work'

const explanations = {
  client: 'This version of velith is older than the server requires. Please update the app to continue.',
  standalone:
    "This server runs an older version of velith than this app needs. Ask the server's admin to update it.",
  cloud:
    "The server is being updated and isn't compatible with this version yet. This usually clears up in a moment.",
}

const choosing = {
  action: 'Continue',
  question: 'Choose another server?',
  doing: 'Choosing another server',
  failed: 'Could not choose another server',
}

/** Stands in place of every page while the server and this version don't fit. */
export function ServerIncompatible() {
  const navigate = useNavigate()
  const { verdict, check, startPolling } = useServerCompatibilityStore()
  const mode = useCurrentServer()?.mode ?? 'cloud'
  const [localAccounts, setLocalAccounts] = useState<Account[]>([])
  const { saving, handleSubmit } = useDialogState({ isOpen: true })
  const { ask, dialog } = useClosingQuestion()
  const update = useUpdateNow('client-too-old', failure =>
    console.error('[ServerIncompatible] Update failed:', failure),
  )
  const offersUpdate = verdict === 'client-too-old' && update.isPossible
  useEffect(() => startPolling(), [])
  useEffect(() => {
    listAccounts().then(
      accounts => setLocalAccounts(accounts.filter(({ server }) => !server)),
      () => {},
    )
  }, [])

  return (
    <SignInFrame>
      <EmptyState
        icon={Unplug}
        title="Can’t connect yet"
        text={explanations[verdict === 'client-too-old' ? 'client' : mode]}
        action={
          <>
            {offersUpdate && (
              <Button autoFocus variant="primary" busy={update.isBusy} onClick={update.start}>
                Update now
              </Button>
            )}
            <Button
              autoFocus={!offersUpdate}
              variant={offersUpdate ? 'secondary' : 'primary'}
              disabled={update.isBusy}
              icon={RotateCw}
              busy={saving}
              onClick={() => handleSubmit(check)}
            >
              {saving ? 'Checking…' : 'Retry'}
            </Button>
            {mode === 'standalone' && (
              <Button onClick={() => ask({ ...choosing, run: async () => navigate('/auth/backend') })}>
                Choose another server
              </Button>
            )}
          </>
        }
      />
      {update.status && (
        <p role="status" className="mb-6 text-center">
          {update.status}
        </p>
      )}
      {localAccounts.length > 0 && (
        <div className="flex flex-col items-center gap-2">
          <p className="text-muted-foreground">Accounts on this device work without the server:</p>
          {localAccounts.map(account => (
            <Button
              key={account.userId}
              className="max-w-full"
              onClick={() => ask({ ...switching, run: () => switchAccount(navigate, account) })}
            >
              <span className="truncate">
                Open <bdi>{accountName(account)}</bdi>
              </span>
            </Button>
          ))}
        </div>
      )}
      {dialog}
    </SignInFrame>
  )
}
