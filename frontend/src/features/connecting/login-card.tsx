import { useState } from 'react'

import { Button } from '@/ui/button'
import { Checkbox } from '@/ui/checkbox'
import { ErrorLine } from '@/ui/error-line'
import { Field, PasswordInput, TextInput } from '@/ui/field'
import { reportFailure } from '@/ui/notices'
import { Select } from '@/ui/select'

import { useHosts } from '../hosts/store'
import type { Tab } from '../session/types'
import { useEntryOptions } from '../vault/store'
import type { Connector } from './connector'
import { useLogins } from './logins'

const byHand = '-'

/** Asks with what to sign in, in the pane where the session will be. */
export function LoginCard({
  tab,
  signIn,
  onCancel,
}: {
  tab: Tab
  signIn: Connector['signIn']
  onCancel: () => void
}) {
  const asked = useLogins(state => state.asked[tab.id])
  const host = useHosts(({ hosts }) => (tab.hostId ? hosts.get(tab.hostId) : undefined))
  const identities = useEntryOptions('identity')
  const [identityId, setIdentityId] = useState(byHand)
  const [username, setUsername] = useState(asked?.username ?? '')
  const [password, setPassword] = useState('')
  const [remember, setRemember] = useState(false)
  const isByHand = identityId === byHand
  const isComplete = host !== undefined && (!isByHand || (username.trim() !== '' && password !== ''))

  return (
    <form
      aria-label={`Sign in to ${tab.title}`}
      className="m-auto flex w-88 flex-col gap-4 p-6"
      onSubmit={event => {
        event.preventDefault()
        if (!isComplete) return
        const login = { username: username.trim(), password, remember, ...(isByHand ? {} : { identityId }) }
        void signIn(tab.id, host, login).catch(reportFailure('Could not sign in'))
      }}
    >
      <h2 className="text-base font-semibold">
        Sign in to <bdi>{tab.title}</bdi>
      </h2>
      {asked?.wasRefused && <ErrorLine>The host refused this sign-in.</ErrorLine>}
      {identities.length > 0 && (
        <Field label="With">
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
              autoFocus={!username}
              value={username}
              onChange={event => setUsername(event.target.value)}
            />
          </Field>
          <Field label="Password">
            <PasswordInput
              autoFocus={Boolean(username)}
              value={password}
              onChange={event => setPassword(event.target.value)}
            />
          </Field>
        </>
      )}
      <Checkbox checked={remember} onChange={setRemember}>
        Remember for this host
      </Checkbox>
      <div className="flex justify-end gap-2">
        <Button onClick={onCancel}>Cancel</Button>
        <Button type="submit" variant="primary" disabled={!isComplete}>
          Connect
        </Button>
      </div>
    </form>
  )
}
