import { ChevronRight, Cloud, HardDrive, Trash2 } from 'lucide-react'
import { useState } from 'react'

import { callCommand } from '@/bridge'
import { IconButton } from '@/ui/button'
import { ConfirmDialog } from '@/ui/confirm-dialog'
import { reportFailure } from '@/ui/notices'
import { counted, listed } from '@/ui/words'

import { accountName, type Account } from '@/features/account/store'
import { removeAccount } from '@/features/account/vaults'
import { serverName } from '@/features/server/address'

/** Every other account can be opened, and then be deleted or signed out. */
const mayStayClosed = ({ server, isSignedOut, hasPassword }: Account) => (server ? isSignedOut : hasPassword)

function placeOf({ server, isSignedOut }: Account) {
  if (!server) return 'Only on this device'
  return `${isSignedOut ? 'Signed out of' : 'On'} ${serverName(server)}`
}

export function AccountList({
  accounts,
  autoFocus,
  onChoose,
  onRemoved,
}: {
  accounts: Account[]
  autoFocus: boolean
  onChoose: (account: Account) => void
  onRemoved: () => void
}) {
  const [removing, setRemoving] = useState<{ account: Account; losses: string[] }>()
  const askToRemove = (account: Account) =>
    onlyHere(account.userId).then(
      losses => setRemoving({ account, losses }),
      reportFailure('Could not read the account'),
    )
  return (
    <>
      <ul className="flex flex-col gap-2">
        {accounts.map((account, i) => {
          const Icon = account.server ? Cloud : HardDrive
          return (
            <li key={account.userId} className="flex items-center gap-2">
              <button
                type="button"
                autoFocus={autoFocus && i === 0}
                aria-label={accountName(account)}
                className="group flex min-w-0 grow items-center gap-3 rounded-md border border-input bg-card px-4 py-2 text-left text-card-foreground hover:bg-accent hover:text-accent-foreground"
                onClick={() => onChoose(account)}
              >
                <Icon size={16} className="shrink-0" aria-hidden />
                <span className="min-w-0 grow">
                  <span className="block truncate font-medium">
                    <bdi>{accountName(account)}</bdi>
                  </span>
                  <span className="block truncate text-sm text-muted-foreground group-hover:text-accent-foreground">
                    {placeOf(account)}
                  </span>
                </span>
                <ChevronRight size={14} className="shrink-0" aria-hidden />
              </button>
              {mayStayClosed(account) && (
                <IconButton
                  label="Remove from this device"
                  icon={Trash2}
                  onClick={() => void askToRemove(account)}
                />
              )}
            </li>
          )
        })}
      </ul>
      {removing && (
        <ConfirmDialog
          title={
            <>
              Remove <bdi>{accountName(removing.account)}</bdi> from this device?
            </>
          }
          description={[
            removing.account.server && 'The account stays on its server.',
            removing.losses.length > 0 &&
              `What exists nowhere else is gone for good: ${listed(removing.losses)}.`,
          ]
            .filter(Boolean)
            .join(' ')}
          action="Remove"
          onClose={() => setRemoving(undefined)}
          onConfirm={() => remove(removing.account.userId).then(onRemoved)}
        />
      )}
    </>
  )
}

async function onlyHere(userId: string): Promise<string[]> {
  const entry = (await callCommand('accounts_list')).find(entry => entry.userId === userId)
  const counts: [number | undefined, string, string?][] = [
    [entry?.deviceOnlyEntries, 'entry that is only on this device', 'entries that are only on this device'],
    [entry?.pendingChanges, 'unsent change'],
    [entry?.refusedChanges, 'refused change'],
    [entry?.parkedCopies, 'kept copy', 'kept copies'],
  ]
  return counts.flatMap(([count, one, many]) => (count ? counted(count, one, many) : []))
}

async function remove(userId: string) {
  const accounts = await callCommand('accounts_list')
  // If an older copy of the database was put in place (`tampered`), no account can be removed before this reset.
  const { tampered } = await callCommand('cache_get_local_startup_state')
  if (tampered || accounts.some(account => account.userId === userId && account.isActive))
    await callCommand('cache_clear_active_user')
  await removeAccount(userId)
}
