import { useState } from 'react'
import { useNavigate } from 'react-router'

import { callCommand, errorText } from '@/bridge'
import { Button } from '@/ui/button'
import { Checkbox } from '@/ui/checkbox'
import { Dialog } from '@/ui/dialog'
import { Field, FieldRow, PasswordInput, TextInput } from '@/ui/field'
import { toast } from '@/ui/notices'
import { Switch } from '@/ui/switch'
import { useSubmission } from '@/ui/use-submission'

import { closeSettings } from '../settings/dialog-store'
import { Group } from '../settings/section'
import { useSettingsStore } from '../settings/settings-store'
import { RecoveryKey } from './create-page'
import { passwordFault, repeatFault } from './passwords'
import { useAccount, type Account } from './store'
import {
  autoUnlocks,
  confirmRecovery,
  lock,
  rememberAutoUnlock,
  setAutoUnlock,
  unlock,
  wrongPassword,
} from './vaults'

const change = (part: Partial<Account>) =>
  useAccount.setState(({ account }) => ({ account: account && { ...account, ...part } }))

export function AccountSection() {
  const account = useAccount(state => state.account)
  const [isDeleting, setDeleting] = useState(false)
  if (!account) return null

  const rename = async (text: string) => {
    const displayName = text.trim()
    if (displayName === account.displayName) return
    try {
      await callCommand('km_local_vault_rename', { userId: account.userId, displayName: displayName || null })
      change({ displayName })
      toast.success('Name saved')
    } catch (failure) {
      toast.error('Could not save the name', { description: errorText(failure) })
    }
  }

  return (
    <>
      <Group title="Profile">
        <p className="text-muted-foreground">Only on this device. Nothing is ever sent.</p>
        <FieldRow label="Name" hint="Shown in the account menu">
          <TextInput
            key={account.displayName}
            defaultValue={account.displayName}
            maxLength={80}
            onBlur={event => void rename(event.target.value)}
            onKeyDown={event => {
              if (event.key === 'Enter') event.currentTarget.blur()
            }}
          />
        </FieldRow>
      </Group>
      <Group title="Delete this account">
        <FieldRow label="Everything in it goes with it" hint="There is no copy anywhere else.">
          <Button variant="destructive" onClick={() => setDeleting(true)}>
            Delete account…
          </Button>
        </FieldRow>
      </Group>
      {isDeleting && <DeleteAccount account={account} onClose={() => setDeleting(false)} />}
    </>
  )
}

type Asking = 'set' | 'change' | 'remove' | 'recovery'

export function SecuritySection() {
  const account = useAccount(state => state.account)
  const isAutomatic = useSettingsStore(
    ({ autoUnlockByUser }) => autoUnlockByUser[account?.userId ?? ''] === true,
  )
  const [asking, setAsking] = useState<Asking>()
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
            <FieldRow
              label="Auto-unlock"
              hint="Keep this account's key in the device's secure keychain, so its vault opens without the password when velith starts."
            >
              <Switch checked={isAutomatic} onChange={on => void rememberAutoUnlock(account.userId, on)} />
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
        <FieldRow
          label={
            account.hasPassword && !account.recoveryConfirmed ? 'Recovery key (Not saved)' : 'Recovery key'
          }
          hint="24 words that open your vault if you forget your password."
        >
          <Button onClick={() => setAsking('recovery')}>New recovery key…</Button>
        </FieldRow>
      </Group>
      {asking === 'recovery' && <NewRecoveryKey account={account} onClose={close} />}
      {asking && asking !== 'recovery' && <ChangePassword kind={asking} account={account} onClose={close} />}
    </>
  )
}

const texts = {
  set: {
    title: 'Set a password',
    text: 'From now on the vault asks for it. It is checked on this device only; nothing in the vault is encrypted again.',
    button: 'Set password',
    done: 'Password set',
    hint: 'Create a recovery key too, in case you forget it.',
  },
  change: {
    title: 'Change password',
    text: 'Confirm your current password to continue. Nothing in the vault is encrypted again; only the key that opens it changes.',
    button: 'Change password',
    done: 'Password changed',
    hint: 'Use the new password the next time you unlock your vault.',
  },
  remove: {
    title: 'Remove the password?',
    text: 'The vault then opens without asking, for anyone who can use your user account on this computer.',
    button: 'Remove password',
    done: 'Password removed',
    hint: undefined,
  },
}

function ChangePassword({
  kind,
  account,
  onClose,
}: {
  kind: Exclude<Asking, 'recovery'>
  account: Account
  onClose: () => void
}) {
  const [current, setCurrent] = useState('')
  const [next, setNext] = useState('')
  const [repeated, setRepeated] = useState('')
  const { busy, error, submit } = useSubmission(onClose)
  const { title, text, button, done, hint } = texts[kind]
  const isComplete =
    (kind === 'set' || current !== '') &&
    (kind === 'remove' || (!passwordFault(next) && !repeatFault(next, repeated)))

  const save = () =>
    isComplete &&
    submit(async () => {
      const { userId } = account
      await callCommand('km_local_vault_change_password', {
        input: {
          userId,
          currentPassword: kind === 'set' ? null : current,
          newPassword: kind === 'remove' ? null : next,
        },
      }).catch(failure => {
        throw new Error(
          wrongPassword(
            failure,
            kind === 'remove' ? 'Your password is incorrect.' : 'Your current password is incorrect.',
          ),
        )
      })
      change({ hasPassword: kind !== 'remove' })
      if (kind === 'remove' && autoUnlocks(userId)) await setAutoUnlock(userId, false)
      toast.success(done, { description: hint })
    })

  return (
    <Dialog
      open
      onOpenChange={onClose}
      title={title}
      description={text}
      error={error}
      onSubmit={save}
      buttons={
        <>
          <Button onClick={onClose}>Cancel</Button>
          <Button
            type="submit"
            variant={kind === 'remove' ? 'destructive' : 'primary'}
            busy={busy}
            disabled={!isComplete}
          >
            {button}
          </Button>
        </>
      }
    >
      {kind !== 'set' && (
        <Field label="Current password">
          <PasswordInput value={current} onChange={event => setCurrent(event.target.value)} />
        </Field>
      )}
      {kind !== 'remove' && (
        <>
          <Field label="New password" error={next ? passwordFault(next) : ''}>
            <PasswordInput value={next} onChange={event => setNext(event.target.value)} />
          </Field>
          <Field label="Confirm new password" error={repeated ? repeatFault(next, repeated) : ''}>
            <PasswordInput value={repeated} onChange={event => setRepeated(event.target.value)} />
          </Field>
        </>
      )}
    </Dialog>
  )
}

function NewRecoveryKey({ account, onClose }: { account: Account; onClose: () => void }) {
  const [password, setPassword] = useState('')
  const [words, setWords] = useState<string[]>()
  const [isSaved, setSaved] = useState(false)
  const { busy, error, submit } = useSubmission(words ? onClose : () => {})

  const next = () =>
    submit(async () => {
      if (words) {
        await confirmRecovery(account.userId)
        toast.success('Recovery key saved')
        return
      }
      const key = await callCommand('km_local_vault_new_recovery_key', {
        userId: account.userId,
        password: account.hasPassword ? password : null,
      }).catch(failure => {
        throw new Error(wrongPassword(failure, 'Your password is incorrect.'))
      })
      change({ recoveryConfirmed: false })
      setWords(key.split(' '))
    })

  return (
    <Dialog
      open
      onOpenChange={onClose}
      title="New recovery key"
      description={
        words
          ? 'Save these 24 words. They are shown only now; the old recovery key no longer works.'
          : 'A new recovery key replaces the old one, which stops working.'
      }
      error={error}
      onSubmit={next}
      buttons={
        <>
          {!words && <Button onClick={onClose}>Cancel</Button>}
          <Button
            type="submit"
            variant="primary"
            busy={busy && !words}
            disabled={words ? !isSaved : account.hasPassword && !password}
          >
            {words ? 'Done' : 'Create recovery key'}
          </Button>
        </>
      }
    >
      {words ? (
        <>
          <RecoveryKey words={words} />
          <Checkbox checked={isSaved} onChange={setSaved}>
            I have saved my recovery key.
          </Checkbox>
        </>
      ) : (
        account.hasPassword && (
          <Field label="Confirm with your password">
            <PasswordInput value={password} onChange={event => setPassword(event.target.value)} />
          </Field>
        )
      )}
    </Dialog>
  )
}

function DeleteAccount({ account, onClose }: { account: Account; onClose: () => void }) {
  const navigate = useNavigate()
  const [password, setPassword] = useState('')
  const [isSure, setSure] = useState(false)
  const { busy, error, submit } = useSubmission(onClose)
  const { userId } = account

  const remove = () =>
    submit(async () => {
      await unlock(account, account.hasPassword ? password : null).catch(failure => {
        throw new Error(wrongPassword(failure, 'Your password is incorrect.'))
      })
      closeSettings()
      await lock()
      await callCommand('sek_clear_session', { userId })
      await callCommand('cache_clear_active_user')
      await callCommand('accounts_remove', { userId })
      await navigate('/auth/sign-in', { replace: true })
      toast.success('Account deleted')
    })

  return (
    <Dialog
      open
      role="alertdialog"
      onOpenChange={onClose}
      title="Delete this account?"
      description="Its hosts, keys and identities are gone for good."
      error={error}
      onSubmit={remove}
      buttons={
        <>
          <Button onClick={onClose}>Cancel</Button>
          <Button
            type="submit"
            variant="destructive"
            busy={busy}
            disabled={account.hasPassword ? !password : !isSure}
          >
            Delete account
          </Button>
        </>
      }
    >
      {account.hasPassword ? (
        <Field label="Confirm with your password">
          <PasswordInput value={password} onChange={event => setPassword(event.target.value)} />
        </Field>
      ) : (
        <Checkbox checked={isSure} onChange={setSure}>
          Delete this account and everything in it.
        </Checkbox>
      )}
    </Dialog>
  )
}
