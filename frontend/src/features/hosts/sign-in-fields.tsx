import { useEffect, useState } from 'react'

import { callCommand } from '@/bridge'
import type { TypedLogin } from '@/bridge/commands.gen'
import { Button } from '@/ui/button'
import { ErrorLine } from '@/ui/error-line'
import { Field, PasswordInput } from '@/ui/field'
import { reportFailure } from '@/ui/notices'
import { Select, type Option } from '@/ui/select'
import { useDialogState } from '@/ui/use-dialog-state'
import type { LeftFields } from '@/ui/use-left-fields'

import { useEntryOptions, useVault } from '../records/vault-store'
import { EntryField } from '../vault/entry-field'
import { faultsOf, type Draft } from './host-draft'
import { forgetLogins, rememberedLogin, typedLogins } from './remembered-logins'
import type { Host, SignIn } from './types'

/** What each part of the host dialog works with. */
export interface DraftProps {
  /** The host as it is stored. Undefined for a new one. */
  host: Host | undefined
  /** What the fields offer lies in this vault. */
  vault: string | null
  draft: Draft
  change: (part: Partial<Draft>) => void
  fields: LeftFields
}

const ways: Option<SignIn>[] = [
  { value: 'password', label: 'Password' },
  { value: 'publicKey', label: 'SSH key' },
  { value: 'fido2Key', label: 'Security key' },
  { value: 'identity', label: 'Identity' },
  { value: 'none', label: 'Ask when connecting' },
]

export function SignInFields(props: DraftProps) {
  const { host, vault, draft, change, fields } = props
  const keys = useEntryOptions('ssh-key', vault)
  const securityKeys = useEntryOptions('security-key', vault)
  // If the vault has only one key of this kind, it is chosen at once.
  const chooseWay = (authType: SignIn) =>
    change({
      authType,
      ...(authType === 'publicKey' && !draft.sshKeyId && keys.length === 1 && { sshKeyId: keys[0]!.value }),
      ...(authType === 'fido2Key' &&
        !draft.fido2KeyId &&
        securityKeys.length === 1 && { fido2KeyId: securityKeys[0]!.value }),
    })
  const choiceOf = (member: 'sshKeyId' | 'fido2KeyId' | 'identityId') => ({
    vault,
    value: draft[member],
    onChange: (id: string) => change({ [member]: id }),
    error: fields.shown(member, faultsOf(draft)[member]),
  })
  return (
    <div className="grid grid-cols-2 gap-3">
      <Field label="Sign in with">
        <Select value={draft.authType} onChange={chooseWay} options={ways} />
      </Field>
      {draft.authType === 'password' && <PasswordField {...props} />}
      {draft.authType === 'publicKey' && <EntryField entryType="ssh-key" {...choiceOf('sshKeyId')} />}
      {draft.authType === 'fido2Key' && (
        <>
          <EntryField entryType="security-key" {...choiceOf('fido2KeyId')} />
          <p className="col-span-2 -mt-2 text-sm text-muted-foreground">
            For terminals and port forwards. Files need a key, a password or an identity.
          </p>
        </>
      )}
      {draft.authType === 'identity' && <EntryField entryType="identity" {...choiceOf('identityId')} />}
      {host?.authType === 'password' && Boolean(host.passwordLength) && draft.authType !== 'password' && (
        <p className="col-span-2 -mt-2 text-sm text-muted-foreground">
          Saving deletes the password of this host. Keep it elsewhere until the new way has worked.
        </p>
      )}
      {host && <OtherLogin host={host} />}
    </div>
  )
}

/** What signs in to the host in place of what the fields say: a login that somebody has typed, or had remembered. */
function OtherLogin({ host }: { host: Host }) {
  const [typed, setTyped] = useState<TypedLogin[]>([])
  const [identityId, setIdentityId] = useState<string>()
  const identity = useVault(({ entries }) => entries.get(identityId ?? ''))
  const { saving, error, handleSubmit } = useDialogState({ isOpen: true })
  useEffect(() => {
    const read = async () => {
      setTyped((await typedLogins([host])).filter(({ isStored }) => !isStored))
      setIdentityId(await rememberedLogin(host))
    }
    read().catch(reportFailure('Could not read the remembered login'))
  }, [host])
  if (!identity && typed.length === 0) return null
  const forget = async () => {
    await forgetLogins(host.id)
    setTyped([])
    setIdentityId(undefined)
  }
  return (
    <div className="col-span-2">
      <div className="flex items-center gap-3">
        <Button busy={saving} onClick={() => handleSubmit(forget)}>
          Forget login
        </Button>
        <div className="grow text-sm text-muted-foreground">
          {typed.map(({ username, isForAgents }) => (
            <p key={Number(isForAgents)}>
              The login of <bdi>"{username}"</bdi> is used {isForAgents && 'by AI agents '}until you lock the
              vault.
            </p>
          ))}
          {identity && typed.every(({ isForAgents }) => isForAgents) && (
            <p>
              The login <bdi>"{identity.label}"</bdi> is remembered on this device.
            </p>
          )}
        </div>
      </div>
      <ErrorLine>{error}</ErrorLine>
    </div>
  )
}

const dot = '•'

/** A stored password stays in the back end until somebody wants to see it. */
function PasswordField({ host, draft, change }: DraftProps) {
  const [revealed, setRevealed] = useState<string>()
  const text = draft.password ?? revealed
  const dots = dot.repeat(host?.passwordLength ?? 0)
  const reveal = async () => {
    if (!host || text !== undefined) return
    const { password = '' } = await callCommand('host_get_data', { hostId: host.id, includePassword: true })
    setRevealed(password)
  }
  return (
    <Field label="Password">
      <PasswordInput
        value={text ?? dots}
        placeholder="Ask when connecting"
        // The dots only stand for the stored password: whoever types begins anew, and whoever undoes that gets it back.
        onChange={({ target: { value } }) =>
          change({
            password: dots && value === dots ? null : text === undefined ? value.replaceAll(dot, '') : value,
          })
        }
        reveal={reveal}
      />
    </Field>
  )
}
