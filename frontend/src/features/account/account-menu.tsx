import { ChevronsUpDown, HardDrive, Lock, UserCog, Users } from 'lucide-react'
import { useState } from 'react'
import { useNavigate } from 'react-router'

import { classes } from '@/ui/classes'
import { ConfirmDialog } from '@/ui/confirm-dialog'
import { Menu } from '@/ui/menu'
import { placeLook } from '@/ui/surface'

import { useSessionStore } from '../session/store'
import { closeTabs } from '../session/tab-actions'
import { openSettingsAt } from '../settings/dialog-store'
import { accountName, useAccount } from './store'
import { lock } from './vaults'

/** At the foot of the sidebar: whose vault this is, and the way out of it. */
export function AccountMenu({ isRail }: { isRail: boolean }) {
  const navigate = useNavigate()
  const account = useAccount(state => state.account)
  const [asking, setAsking] = useState<{ leave: boolean }>()
  if (!account) return null

  const openTabs = () =>
    Object.values(useSessionStore.getState().state.tabs).filter(tab => tab.type === 'ssh').length
  const close = async (leave: boolean) => {
    closeTabs(useSessionStore.getState().getCurrentWindowTabs())
    await lock()
    if (leave) await navigate('/auth/sign-in', { replace: true })
  }
  const ask = (leave: boolean) => (openTabs() > 0 ? setAsking({ leave }) : void close(leave))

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
