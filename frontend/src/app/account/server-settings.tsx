// What Settings › Account says about servers.
import { lazy, Suspense, useState } from 'react'
import { useNavigate } from 'react-router'

import { Button } from '@/ui/button'
import { FieldRow } from '@/ui/field'

import type { Account, ServerAccount } from '@/features/account/store'
import { serverName } from '@/features/server/address'
import { Group } from '@/features/settings/section'

import { signOutAndCleanup } from './leaving'
import { signingOut, useClosingQuestion } from './open-work'

const UpgradeDialog = lazy(async () => ({ default: (await import('./upgrade-dialog')).UpgradeDialog }))

export function ServerAccountSettings({ account: { userId, server } }: { account: ServerAccount }) {
  const navigate = useNavigate()
  const { ask, dialog } = useClosingQuestion()
  return (
    <>
      <Group title="This account">
        <dl className="grid grid-cols-[auto_minmax(0,1fr)] gap-x-6 gap-y-3 [&>dd]:text-right [&>dd]:wrap-anywhere [&>dd]:select-text [&>dt]:font-medium">
          <dt>Email</dt>
          <dd>
            <bdi>{server.email}</bdi>
          </dd>
          <dt>Server</dt>
          <dd>
            <bdi>{serverName(server)}</bdi>
          </dd>
        </dl>
      </Group>
      <Group title="On this device">
        <FieldRow
          label="Signed in"
          hint="After signing out your entries stay here, sealed, until you sign in again."
        >
          <Button onClick={() => ask({ ...signingOut, run: () => signOutAndCleanup(navigate, userId) })}>
            Sign out
          </Button>
        </FieldRow>
      </Group>
      {dialog}
    </>
  )
}

const upgrading = {
  action: 'Continue',
  question: 'Create a cloud account?',
  doing: 'Creating the cloud account',
  failed: 'Could not create the cloud account',
}

export function UpgradeSettings({ account }: { account: Account }) {
  const [isOpen, setOpen] = useState(false)
  const { ask, dialog } = useClosingQuestion()
  return (
    <Group title="On all your devices">
      <FieldRow
        label="Cloud account"
        hint="Keep this vault on a server too, sealed, and sign in to it elsewhere."
      >
        <Button onClick={() => ask({ ...upgrading, run: async () => setOpen(true) })}>
          Create cloud account…
        </Button>
      </FieldRow>
      {dialog}
      <Suspense>{isOpen && <UpgradeDialog account={account} onClose={() => setOpen(false)} />}</Suspense>
    </Group>
  )
}
