import { useState, type ReactNode } from 'react'
import { useNavigate, type NavigateFunction } from 'react-router'

import { AccountChangedError, callCommand, errorText } from '@/bridge'
import { Button } from '@/ui/button'
import { Dialog } from '@/ui/dialog'
import { EmailField, Field, PasswordInput, TextInput } from '@/ui/field'
import { Spinner } from '@/ui/spinner'
import { useDialogState } from '@/ui/use-dialog-state'

import { CodeField, isCode, ResendCode, TermsNotice } from '@/features/account/auth-fields'
import { useNewPassword } from '@/features/account/new-password'
import { finishSignIn } from '@/features/account/sign-in'
import type { Account } from '@/features/account/store'
import {
  moveVault,
  startUpgrade,
  UnfinishedUpgradeError,
  verifyUpgradeEmail,
  type Upgrade,
} from '@/features/account/upgrade'
import { tellEntriesStayed } from '@/features/account/upgrade-state'
import { serverName, useCurrentServer, type Server } from '@/features/server/address'
import { isEmail, sendCode } from '@/features/server/auth'
import { withServerAccess } from '@/features/server/request'
import { useServerForm } from '@/features/server/server-form'

import { closeOtherWindows } from '@/features/windows/close-others'
import { closeVault } from './closing'
import { showSwitching, signInPath } from './leaving'

const title = 'Create a cloud account'

/** Turns the open local account into one of a server. */
export function UpgradeDialog({ account, onClose }: { account: Account; onClose: () => void }) {
  const server = useCurrentServer()
  return server ? (
    <Steps account={account} server={server} onClose={onClose} />
  ) : (
    <ServerStep onClose={onClose} />
  )
}

function ServerStep({ onClose }: { onClose: () => void }) {
  const { fields, note, choose } = useServerForm()
  const { saving, error, handleSubmit } = useDialogState({ isOpen: true })
  return (
    <Dialog
      open
      onOpenChange={onClose}
      title="Your server"
      description={note}
      error={error}
      onSubmit={() => handleSubmit(() => withServerAccess(choose))}
      buttons={
        <>
          <Button onClick={onClose}>Cancel</Button>
          <Button type="submit" variant="primary" busy={saving}>
            Use this server
          </Button>
        </>
      }
    >
      {fields}
    </Dialog>
  )
}

function Steps({ account, server, onClose }: { account: Account; server: Server; onClose: () => void }) {
  const navigate = useNavigate()
  // A local vault is often named after its computer, but on a server the name is the person's: it can be changed here.
  const [name, setName] = useState(account.displayName)
  const [email, setEmail] = useState('')
  const [ownPassword, setOwnPassword] = useState('')
  const chosen = useNewPassword(
    'Password for the cloud account',
    'You sign in with it on your other devices; the server never learns it.',
    undefined,
    'Confirm password',
  )
  const [code, setCode] = useState('')
  const [unverified, setUnverified] = useState<Upgrade>()
  const [isMoving, setMoving] = useState(false)
  const { saving, error, setError, handleSubmit } = useDialogState({ isOpen: true })

  const password = account.hasPassword ? ownPassword : chosen.password
  const move = async (upgrade: Upgrade) => {
    // After the move the vault has to close, so a window with unsaved text must be able to stop it now.
    if (await closeOtherWindows()) return
    setUnverified(undefined)
    setMoving(true)
    try {
      await moveVault(upgrade)
      await signInAfterMove(navigate, upgrade, password)
    } catch (failure) {
      if (!(failure instanceof UnfinishedUpgradeError)) throw failure
      // The account is the server's by now, so this dialog can't go on with it.
      await signInAfterMove(navigate, upgrade, password, failure)
    } finally {
      setMoving(false)
    }
  }
  const submit = () =>
    handleSubmit(async () => {
      try {
        if (unverified) {
          await verifyUpgradeEmail(unverified, code)
          return await move(unverified)
        }
        const upgrade = await startUpgrade({ ...account, displayName: name.trim() }, email, password)
        setCode('')
        if (upgrade.isVerified) await move(upgrade)
        else setUnverified(upgrade)
      } catch (failure) {
        if (!(failure instanceof AccountChangedError)) throw failure
        onClose()
      }
    })
  // The dialog can't be closed while a step runs: else the account would be moved though the person has cancelled.
  const close = () => {
    if (saving) return
    if (unverified) void callCommand('pending_export_key_clear', { flowId: unverified.flowId })
    onClose()
  }
  const step = (description: ReactNode, children: ReactNode, button?: { name: string; isReady: boolean }) => (
    <Dialog
      open
      onOpenChange={close}
      title={title}
      description={description}
      error={error}
      onSubmit={submit}
      buttons={
        button && (
          <>
            <Button disabled={saving} onClick={close}>
              Cancel
            </Button>
            <Button type="submit" variant="primary" busy={saving} disabled={!button.isReady}>
              {button.name}
            </Button>
          </>
        )
      }
    >
      {children}
    </Dialog>
  )

  if (isMoving)
    return step(
      undefined,
      <p role="status" className="flex items-center gap-2">
        <Spinner />
        Moving your vault to your new account…
      </p>,
    )
  if (unverified)
    return step(
      `Enter the code sent to ${unverified.email}.`,
      <>
        <CodeField value={code} onChange={setCode} />
        <ResendCode
          send={() => withServerAccess(() => sendCode(unverified.email, 'email-verification'))}
          onError={setError}
        />
      </>,
      { name: 'Verify and continue', isReady: isCode(code) },
    )
  return step(
    account.hasPassword
      ? 'This account becomes a cloud account with the same entries, password and recovery key. Nothing is encrypted again.'
      : 'This account becomes a cloud account with the same entries and recovery key, and the password you choose here. Nothing is encrypted again.',
    <>
      <p>
        On <bdi className="font-medium">{serverName(server)}</bdi>. Another server is chosen on the sign-in
        screen.
      </p>
      <Field label="Name" hint="The people in your teams see it.">
        <TextInput value={name} onChange={event => setName(event.target.value)} />
      </Field>
      <EmailField autoFocus value={email} onChange={setEmail} />
      {account.hasPassword ? (
        <Field
          label="This account's password"
          hint="It becomes the password of the cloud account; the server never learns it."
        >
          <PasswordInput value={ownPassword} onChange={event => setOwnPassword(event.target.value)} />
        </Field>
      ) : (
        chosen.fields
      )}
      <p className="text-sm text-muted-foreground">
        Your entries stay on this device until sync is turned on for the account. Afterwards this vault opens
        without the server only while auto-unlock is on.
      </p>
      <TermsNotice server={server} />
    </>,
    {
      name: 'Create cloud account',
      isReady: isEmail(email) && (account.hasPassword ? ownPassword !== '' : chosen.isGood),
    },
  )
}

async function signInAfterMove(
  navigate: NavigateFunction,
  { account, email, flowId }: Upgrade,
  password: string,
  failed?: Error,
) {
  await showSwitching(navigate)
  try {
    await closeVault(undefined, flowId)
    if (failed) throw failed
    const next = await finishSignIn(account.userId, flowId, { password })
    tellEntriesStayed()
    await navigate(next, { replace: true })
  } catch (failure) {
    await callCommand('pending_export_key_clear', { flowId })
    await navigate(signInPath, { replace: true, state: { email, error: errorText(failure) } })
  }
}
