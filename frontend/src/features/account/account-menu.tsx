import { ChevronsUpDown, HardDrive, Lock, UserCog, Users } from 'lucide-react'
import { useState } from 'react'
import { useNavigate } from 'react-router'

import { classes } from '@/ui/classes'
import { ConfirmDialog } from '@/ui/confirm-dialog'
import { Menu } from '@/ui/menu'
import { reportFailure } from '@/ui/notices'
import { placeLook } from '@/ui/surface'

import { useSessionStore } from '../session/store'
import { openSettingsAt } from '../settings/dialog-store'
import { closeVault, lock } from './guard'
import { accountName, useAccount } from './store'

/** At the foot of the sidebar: whose vault this is, and the way out of it. */
export function AccountMenu({ isRail }: { isRail: boolean }) {
  const navigate = useNavigate()
  const account = useAccount(state => state.account)
  const [asking, setAsking] = useState<{ leave: boolean }>()
  if (!account) return null

  const openTabs = () =>
    Object.values(useSessionStore.getState().state.tabs).filter(tab => tab.type === 'ssh').length
  const close = async (leave: boolean) => {
    if (!leave) return lock(account)
    await closeVault()
    await navigate('/auth/sign-in', { replace: true })
  }
  const ask = (leave: boolean) =>
    openTabs() > 0 ? setAsking({ leave }) : void close(leave).catch(reportFailure('Could not lock the vault'))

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
            <HardDrive size={16} className="shrink-0" aria-hidden />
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
          account.hasPassword && { label: 'Lock', icon: Lock, onSelect: () => ask(false) },
          { label: 'Other accounts', icon: Users, onSelect: () => ask(true) },
        ]}
      />
      {asking && (
        <CloseTerminals
          count={openTabs()}
          onClose={() => setAsking(undefined)}
          close={() => close(asking.leave)}
        />
      )}
    </>
  )
}

function CloseTerminals({
  count,
  onClose,
  close,
}: {
  count: number
  onClose: () => void
  close: () => Promise<void>
}) {
  return (
    <ConfirmDialog
      title={count === 1 ? 'Close the open terminal?' : `Close ${count} open terminals?`}
      description="Locking the vault ends everything that runs in them."
      action="Lock"
      onConfirm={close}
      onClose={onClose}
    />
  )
}
