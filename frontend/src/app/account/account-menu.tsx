import { ChevronsUpDown, Cloud, HardDrive, Lock, LogOut, UserCog, UserPlus, Users } from 'lucide-react'
import { useEffect, useState } from 'react'
import { useNavigate } from 'react-router'

import { classes } from '@/ui/classes'
import { Menu } from '@/ui/menu'
import { Spinner } from '@/ui/spinner'
import { placeLook } from '@/ui/surface'

import { accountName, useAccount, type Account } from '@/features/account/store'
import { listAccounts, markLocked, wasLocked } from '@/features/account/vaults'
import { isApiReachable, withServerAccess } from '@/features/server/request'
import { openSettingsAt } from '@/features/settings/dialog-store'

import { closeVault, lock } from './closing'
import { addAccount, signInPath, signOutAndCleanup, switchAccount } from './leaving'
import { signingOut, switching, useClosingQuestion, type Closing } from './open-work'

const locking = {
  action: 'Lock',
  question: 'Lock the vault?',
  doing: 'Locking the vault',
  failed: 'Could not lock the vault',
}

const iconOf = ({ server }: Account) => (server ? Cloud : HardDrive)

/** Names the open account at the foot of the sidebar. Its menu switches accounts, locks the vault and signs out. */
export function AccountMenu({ isRail }: { isRail: boolean }) {
  const navigate = useNavigate()
  const account = useAccount(state => state.account)
  const [accounts, setAccounts] = useState<Account[]>()
  const [isProbing, setProbing] = useState(false)
  const { ask, dialog } = useClosingQuestion()
  useEffect(() => void listAccounts().then(setAccounts, () => {}), [])
  if (!account) return null
  const other = accounts?.find(({ userId }) => userId !== account.userId)
  const Icon = iconOf(account)

  /** Whether the server doesn't answer that has to check the account's password. */
  const isCutOff = async ({ server }: Account) => {
    if (!server) return false
    setProbing(true)
    const answers = await withServerAccess(() => isApiReachable(server))
    setProbing(false)
    return !answers
  }
  const askToLock = async (run: Closing['run']) => {
    const warning = "The server can't be reached. Until it is back, your password won't unlock the vault."
    await ask({ ...locking, run, ...((await isCutOff(account)) && { warning }) })
  }
  const askToSwitch = async (other: Account) => {
    const needsPassword = !other.autoUnlocks || wasLocked(other.userId)
    const warning =
      "The server of that account can't be reached. Until it is back, your password won't unlock the account."
    const run = () => switchAccount(navigate, other)
    await ask({ ...switching, run, ...(needsPassword && (await isCutOff(other)) && { warning }) })
  }
  const showAccounts = async () => {
    markLocked(account.userId, true)
    await closeVault()
    await navigate(signInPath, { replace: true })
  }

  return (
    <>
      <Menu
        side="top"
        align="start"
        trigger={
          <button
            type="button"
            aria-label={`Account ${accountName(account)}`}
            className={classes(placeLook, 'text-left', isRail && 'w-10')}
          >
            {isProbing ? <Spinner /> : <Icon size={16} className="shrink-0" aria-hidden />}
            {!isRail && (
              <>
                <bdi className="grow truncate">{accountName(account)}</bdi>
                <ChevronsUpDown size={14} className="shrink-0 text-muted-foreground" aria-hidden />
              </>
            )}
          </button>
        }
        entries={[
          { label: 'Account settings', icon: UserCog, onSelect: () => openSettingsAt('account') },
          'line',
          other && {
            label: accountName(other),
            icon: iconOf(other),
            onSelect: () => askToSwitch(other),
          },
          accounts &&
            !other && {
              label: 'Add account',
              icon: UserPlus,
              onSelect: () => ask({ ...switching, run: () => addAccount(navigate, account.userId) }),
            },
          'line',
          account.hasPassword && {
            label: 'Lock',
            icon: Lock,
            onSelect: () => askToLock(tabs => lock(account, tabs)),
          },
          { label: 'Other accounts', icon: Users, onSelect: () => askToLock(showAccounts) },
          account.server && {
            label: 'Sign out',
            icon: LogOut,
            onSelect: () => ask({ ...signingOut, run: () => signOutAndCleanup(navigate, account.userId) }),
          },
        ]}
      />
      {dialog}
    </>
  )
}
