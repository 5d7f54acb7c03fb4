import { TriangleAlert } from 'lucide-react'
import { useState } from 'react'

import { Button } from '@/ui/button'
import { FieldRow } from '@/ui/field'
import { reportFailure } from '@/ui/notices'
import { Switch } from '@/ui/switch'

import { Group } from '../settings/section'
import { useSettingsStore } from '../settings/settings-store'
import { PasswordDialog, type PasswordChange } from './password-dialog'
import { NewRecoveryKey } from './recovery-key'
import { useAccount } from './store'
import { autoUnlockText, setAutoUnlock } from './vaults'

export function SecuritySection() {
  const account = useAccount(state => state.account)
  const isAutomatic = useSettingsStore(
    ({ autoUnlockByUser }) => autoUnlockByUser[account?.userId ?? ''] === true,
  )
  const [asking, setAsking] = useState<PasswordChange | 'recovery'>()
  if (!account) return null
  const close = () => setAsking(undefined)
  return (
    <>
      <Group title="Password and recovery">
        {account.hasPassword ? (
          <>
            <FieldRow label="Password" hint="It unlocks this account on this device.">
              <div className="flex gap-2">
                <Button onClick={() => setAsking('change')}>Change password…</Button>
                <Button onClick={() => setAsking('remove')}>Remove…</Button>
              </div>
            </FieldRow>
            <FieldRow label="Auto-unlock" hint={autoUnlockText}>
              <Switch
                checked={isAutomatic}
                onChange={on =>
                  void setAutoUnlock(account.userId, on).catch(
                    reportFailure(`Auto-unlock is not turned ${on ? 'on' : 'off'}`),
                  )
                }
              />
            </FieldRow>
          </>
        ) : (
          <FieldRow
            label="Password"
            hint="The vault opens without asking, for anyone who can use your user account."
          >
            <Button onClick={() => setAsking('set')}>Set password…</Button>
          </FieldRow>
        )}
        <FieldRow label="Recovery key" hint="24 words that open your vault if you forget your password.">
          {account.hasPassword && !account.recoveryConfirmed && (
            <span className="mr-3 flex items-center gap-1 text-sm font-medium whitespace-nowrap">
              <TriangleAlert size={14} className="text-warning-mark" aria-hidden />
              Not saved
            </span>
          )}
          <Button onClick={() => setAsking('recovery')}>New recovery key…</Button>
        </FieldRow>
      </Group>
      {asking === 'recovery' && <NewRecoveryKey account={account} onClose={close} />}
      {asking && asking !== 'recovery' && <PasswordDialog kind={asking} account={account} onClose={close} />}
    </>
  )
}
