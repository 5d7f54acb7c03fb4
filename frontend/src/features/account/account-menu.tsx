import { ChevronsUpDown, HardDrive, Lock, UserCog, Users } from 'lucide-react'
import { useState } from 'react'
import { useNavigate } from 'react-router'

import { classes } from '@/ui/classes'
import { ConfirmDialog } from '@/ui/confirm-dialog'
import { Menu } from '@/ui/menu'
import { reportFailure } from '@/ui/notices'
import { placeLook } from '@/ui/surface'
import { counted, listed } from '@/ui/words'

import { lossesOf } from '../session/close-question'
import { useSessionStore } from '../session/store'
import { openSettingsAt } from '../settings/dialog-store'
import { useTunnels } from '../tunnels/store'
import { closeVault, lock } from './guard'
import { accountName, useAccount } from './store'

/** At the foot of the sidebar: whose vault this is, and the way out of it. */
export function AccountMenu({ isRail }: { isRail: boolean }) {
  const navigate = useNavigate()
  const account = useAccount(state => state.account)
  const [asking, setAsking] = useState<{ leave: boolean; title: string; description: string }>()
  if (!account) return null

  const close = async (leave: boolean) => {
    if (!leave) return lock(account)
    await closeVault()
    await navigate('/auth/sign-in', { replace: true })
  }
  const ask = (leave: boolean) => {
    const question = lockQuestion()
    if (question) setAsking({ leave, ...question })
    else close(leave).catch(reportFailure('Could not lock the vault'))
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
        <ConfirmDialog
          title={asking.title}
          description={asking.description}
          action="Lock"
          onClose={() => setAsking(undefined)}
          onConfirm={() => close(asking.leave)}
        />
      )}
    </>
  )
}

/** The question before locking; nothing when no work would end with it. */
function lockQuestion() {
  const tabs = useSessionStore.getState().getTabs()
  const terminals = tabs.filter(tab => tab.type === 'ssh').length
  const forwards = useTunnels.getState().running.flatMap(({ forwards }) => forwards).length
  const open = [
    ...(terminals > 0 ? [counted(terminals, 'open terminal')] : []),
    ...(forwards > 0 ? [counted(forwards, 'port forward')] : []),
  ]
  const losses = lossesOf(tabs)
  if (open.length === 0) return losses ? { title: 'Lock the vault?', description: losses } : undefined
  return {
    title: `Close ${listed(open)}?`,
    description: `Locking the vault ends everything that runs in them. ${losses}`,
  }
}
