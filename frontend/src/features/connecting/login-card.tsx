import { useState, type ReactNode } from 'react'

import { Button } from '@/ui/button'
import { Checkbox } from '@/ui/checkbox'
import { ErrorLine } from '@/ui/error-line'
import { Field, PasswordInput, TextInput } from '@/ui/field'
import { Select } from '@/ui/select'
import { listed } from '@/ui/words'

import { fullName } from '../hosts/full-name'
import { needsLogin } from '../hosts/remembered-logins'
import { signInIdOf } from '../hosts/sign-in-id'
import type { Host } from '../hosts/types'
import { useUsers } from '../hosts/users'
import { usableEntry, useEntryOptions, type Entry } from '../records/vault-store'
import type { Asked, Login, Refusal } from './logins'

const byHand = '-'

/** Whether the host names a key or identity that isn't there, or that it may not use. */
const hasLostSignIn = (host: Host) =>
  !needsLogin(host) && host.authType !== 'password' && !usableEntry(host, signInIdOf(host))

/** Asks with what to sign in. It takes no focus by itself: somebody may be typing into another pane. */
export function LoginCard({
  asked,
  isUnexpected = false,
  onSignIn,
  onCancel,
}: {
  asked: Asked
  /** Somebody was typing for the shell when it came. */
  isUnexpected?: boolean
  onSignIn: (login: Login) => void
  onCancel: () => void
}) {
  const identities = useEntryOptions('identity', null)
  const [waitsForTab] = useState(isUnexpected || asked.likely !== undefined)
  const [identityId, setIdentityId] = useState(asked.likely ?? byHand)
  const [username, setUsername] = useState(asked.username)
  const [password, setPassword] = useState('')
  const [keep, setKeep] = useState(asked.keep)
  const { storedIn, acceptedKey } = asked
  const isByHand = identityId === byHand
  const isComplete = !isByHand || (username.trim() !== '' && password !== '')

  return (
    <form
      // Keystrokes that were meant for the shell must not become a password, nor send an identity that nobody has chosen.
      {...(waitsForTab && { tabIndex: -1, 'data-pane-focus': true })}
      className="flex flex-col gap-4 outline-none"
      onSubmit={event => {
        event.preventDefault()
        if (isComplete)
          onSignIn({
            ...asked,
            username: username.trim(),
            password,
            keep,
            ...(isByHand ? { key: acceptedKey } : { identityId }),
          })
      }}
    >
      <WhyAsked {...asked} />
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
          <Replaced host={asked.host} identity={storedIn === 'host' || !isByHand ? undefined : storedIn} />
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

/** Says which stored sign-in the answer replaces: the host's own, or an identity, which other hosts can have too. */
function Replaced({ host, identity }: { host: Host; identity: Entry | undefined }) {
  const { hosts: others } = useUsers(identity ? [identity.entryId] : [], host.id)
  return (
    <p className="pl-6 text-sm text-muted-foreground">
      Once it has worked, it replaces the sign-in of {identity ? <bdi>"{identity.label}"</bdi> : 'this host'}
      {others.length > 0 && `, which ${listed(others)} ${others.length === 1 ? 'uses' : 'use'} too`}.
    </p>
  )
}

const refusals: Record<Refusal['of'], (key: string | undefined) => ReactNode> = {
  login: () => 'The host refused this sign-in.',
  passwordAlone: () => 'This host wants an SSH key, not just a password.',
  passwordAfterKey: key => (
    <>
      The host accepted the key <bdi>"{key}"</bdi>, but not the password.
    </>
  ),
  key: key => (
    <>
      The host refused the key <bdi>"{key}"</bdi>.
    </>
  ),
  expiredKey: key => (
    <>
      The host refused the key <bdi>"{key}"</bdi>. Its certificate has expired.
    </>
  ),
}

const WhyAsked = ({ host, target, refusal, acceptedKey }: Asked) => (
  <>
    {target.id !== host.id && (
      <p>
        It is a jump host on the way to <bdi>"{fullName(target)}"</bdi>.
      </p>
    )}
    {hasLostSignIn(host) && <p>The key or identity of this host isn't here.</p>}
    {acceptedKey && !refusal && (
      <p>
        The host accepted the key <bdi>"{acceptedKey.label}"</bdi>, and asks for a password as well.
      </p>
    )}
    {refusal && (
      <ErrorLine>
        {refusals[refusal.of](refusal.key)}
        {refusal.said && (
          <>
            {' '}
            It said: <bdi>"{refusal.said}"</bdi>
          </>
        )}
      </ErrorLine>
    )}
  </>
)
