import { useState } from 'react'

import { Button } from '@/ui/button'
import { Checkbox } from '@/ui/checkbox'
import { ErrorLine } from '@/ui/error-line'
import { Field, PasswordInput, TextInput } from '@/ui/field'
import { Select } from '@/ui/select'

import { useEntryOptions } from '../records/vault-store'
import type { Asked, Login } from './logins'

const byHand = '-'

/** Asks with what to sign in. It takes no focus by itself: somebody may be typing into another pane. */
export function LoginCard({
  asked,
  onSignIn,
  onCancel,
}: {
  asked: Asked
  onSignIn: (login: Login) => void
  onCancel: () => void
}) {
  const identities = useEntryOptions('identity', null)
  const [identityId, setIdentityId] = useState(byHand)
  const [username, setUsername] = useState(asked.username)
  const [password, setPassword] = useState('')
  const [keep, setKeep] = useState(asked.keep)
  const { host, target, others, storedIn, refusedKey, acceptedKey } = asked
  const isByHand = identityId === byHand
  const isComplete = !isByHand || (username.trim() !== '' && password !== '')

  return (
    <form
      className="flex flex-col gap-4"
      onSubmit={event => {
        event.preventDefault()
        if (isComplete)
          onSignIn({
            host,
            target,
            others,
            username: username.trim(),
            password,
            keep,
            storedIn,
            ...(isByHand ? { key: acceptedKey } : { identityId }),
          })
      }}
    >
      {target.id !== host.id && (
        <p>
          It is a jump host on the way to <bdi>"{target.name}"</bdi>.
        </p>
      )}
      {acceptedKey && !asked.wasRefused && (
        <p>
          The host accepted the key <bdi>"{acceptedKey.label}"</bdi>, and asks for a password as well.
        </p>
      )}
      {asked.wasRefused && (
        <ErrorLine>
          {acceptedKey ? (
            <>
              The host accepted the key <bdi>"{acceptedKey.label}"</bdi>, but not the password.
            </>
          ) : refusedKey ? (
            <>
              The host refused the key <bdi>"{refusedKey}"</bdi>.
            </>
          ) : (
            'The host refused this sign-in.'
          )}
        </ErrorLine>
      )}
      {identities.length > 0 && (
        <Field label="Sign in with">
          <Select
            value={identityId}
            onChange={setIdentityId}
            options={[{ value: byHand, label: 'User and password' }, ...identities]}
          />
        </Field>
      )}
      {isByHand && (
        <>
          <Field label="User">
            <TextInput
              data-pane-focus={!asked.username || undefined}
              value={username}
              onChange={event => setUsername(event.target.value)}
            />
          </Field>
          <Field label="Password">
            <PasswordInput
              data-pane-focus
              value={password}
              onChange={event => setPassword(event.target.value)}
            />
          </Field>
        </>
      )}
      <div>
        <Checkbox checked={keep} onChange={setKeep}>
          {storedIn ? 'Save' : 'Remember for this host'}
        </Checkbox>
        {storedIn && (
          <p className="pl-6 text-sm text-muted-foreground">
            Once it has worked, it replaces the sign-in of{' '}
            {storedIn === 'host' || !isByHand ? 'this host' : <bdi>"{storedIn.label}"</bdi>}.
          </p>
        )}
      </div>
      <div className="flex justify-end gap-2">
        <Button onClick={onCancel}>Cancel</Button>
        <Button type="submit" variant="primary" disabled={!isComplete} data-pane-focus>
          Connect
        </Button>
      </div>
    </form>
  )
}
