import { TriangleAlert } from 'lucide-react'
import { useEffect, useState } from 'react'

import { callCommand } from '@/bridge'
import { Button } from '@/ui/button'
import { ConfirmDialog } from '@/ui/confirm-dialog'
import { FieldRow } from '@/ui/field'
import { reportFailure } from '@/ui/notices'
import { Switch } from '@/ui/switch'

import { Group } from '../settings/section'
import { deleteMetadata } from './metadata'
import { PasswordDialog, type PasswordChange } from './password-dialog'
import { NewRecoveryKey } from './recovery-key'
import { useAccount, type Account } from './store'
import { finishUpgradeFirst, hasHandedOverRecoveryKey, upgradeKeys } from './upgrade-state'
import { autoUnlockText, setAutoUnlock, withoutAutoUnlock } from './vaults'

export function SecuritySection() {
  const account = useAccount(state => state.account)
  const [asking, setAsking] = useState<PasswordChange | 'recovery' | 'stop'>()
  const [isHalfMoved, setHalfMoved] = useState(false)
  useEffect(() => {
    if (account && !account.server) hasHandedOverRecoveryKey(account.userId).then(setHalfMoved, () => {})
  }, [account?.userId])
  if (!account) return null
  const close = () => setAsking(undefined)
  return (
    <>
      <Group title="Password and recovery">
        {account.hasPassword ? (
          <>
            <FieldRow
              label="Password"
              hint={
                account.server
                  ? 'You sign in with it on all your devices.'
                  : 'It unlocks this account on this device.'
              }
            >
              <div className="flex gap-2">
                <Button onClick={() => setAsking('change')}>Change password…</Button>
                {!account.server && <Button onClick={() => setAsking('remove')}>Remove…</Button>}
              </div>
            </FieldRow>
            <AutoUnlock account={account} />
          </>
        ) : (
          <FieldRow
            label="Password"
            hint="The vault opens without asking, for anyone who can use your user account."
          >
            <Button onClick={() => setAsking('set')}>Set password…</Button>
          </FieldRow>
        )}
        <FieldRow
          label="Recovery key"
          hint={
            isHalfMoved
              ? finishUpgradeFirst
              : `24 words that open your vault${account.server ? '' : ' on this computer'} if you forget your password.`
          }
        >
          {account.hasPassword && !account.recoveryConfirmed && (
            <span className="mr-3 flex items-center gap-1 text-sm font-medium whitespace-nowrap">
              <TriangleAlert size={14} className="text-warning-mark" aria-hidden />
              Not saved
            </span>
          )}
          <Button disabled={isHalfMoved} onClick={() => setAsking('recovery')}>
            New recovery key…
          </Button>
        </FieldRow>
        {isHalfMoved && (
          <Button className="self-end" onClick={() => setAsking('stop')}>
            Stop cloud upgrade…
          </Button>
        )}
      </Group>
      {asking === 'recovery' && <NewRecoveryKey account={account} onClose={close} />}
      {asking === 'stop' && (
        <ConfirmDialog
          title="Stop turning it into a cloud account?"
          description={`You can make a new recovery key here again. The account on the server stays: to finish the upgrade there later, use the same email${account.hasPassword ? '' : ' and the password you chose for it'}. It then keeps the recovery key the server has now, not one made here in between.`}
          action="Stop upgrade"
          cancel="Keep it"
          onClose={close}
          onConfirm={() =>
            deleteMetadata(upgradeKeys(account.userId).recovery).then(() => setHalfMoved(false))
          }
        />
      )}
      {asking && asking !== 'recovery' && asking !== 'stop' && (
        <PasswordDialog kind={asking} account={account} onClose={close} />
      )}
    </>
  )
}

const day = new Intl.DateTimeFormat('en-GB', { dateStyle: 'medium' })

function AutoUnlock({ account: { userId, server, autoUnlocks } }: { account: Account }) {
  const [since, setSince] = useState<number>()
  useEffect(() => {
    if (!autoUnlocks) return
    let isWanted = true
    callCommand('cache_load_remembered_session', { userId }).then(
      session => isWanted && setSince(session?.createdAt),
      () => {},
    )
    return () => {
      isWanted = false
      setSince(undefined)
    }
  }, [userId, autoUnlocks])
  return (
    <FieldRow
      label="Auto-unlock"
      hint={[
        autoUnlockText,
        server && withoutAutoUnlock,
        since && `The key was stored on ${day.format(since)}.`,
      ]
        .filter(Boolean)
        .join(' ')}
    >
      <Switch
        checked={autoUnlocks}
        onChange={on =>
          void setAutoUnlock(userId, on).catch(
            reportFailure(`Auto-unlock is not turned ${on ? 'on' : 'off'}`),
          )
        }
      />
    </FieldRow>
  )
}
