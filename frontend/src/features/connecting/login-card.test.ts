import { act, createElement } from 'react'
import { createRoot } from 'react-dom/client'
import { expect, test, vi } from 'vitest'

import { fakeShell } from '@/bridge/fake-shell'
import { TooltipProvider } from '@/ui/tooltip'

import { useAccount } from '../account/store'
import { useHosts } from '../hosts/store'
import type { Host } from '../hosts/types'
import { useVault, type Entry } from '../records/vault-store'
import { LoginCard } from './login-card'
import { questionFor } from './logins'

const root = {
  entryId: 'root',
  entryType: 'identity',
  label: 'root',
  username: 'root',
  teamId: null,
} as Entry

test('whoever replaces an identity reads which other hosts use it', async () => {
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true)
  fakeShell(() => ({ rows: [] }))
  useAccount.setState({ account: { userId: 'u' } as never })
  useVault.setState({ entries: new Map([[root.entryId, root]]) })
  const hosts = ['web', 'shop', 'db', 'own'].map(
    name =>
      ({ id: name, name, authType: name === 'own' ? 'password' : 'identity', identityId: 'root' }) as Host,
  )
  useHosts.setState({ hosts: new Map(hosts.map(host => [host.id, host])) })
  const asked = await questionFor({ host: hosts[0]!, target: hosts[0]!, refusal: { identityId: undefined } })
  const card = createElement(LoginCard, { asked, onSignIn: vi.fn(), onCancel: vi.fn() })
  const place = document.createElement('div')
  const page = createRoot(place)
  act(() => page.render(createElement(TooltipProvider, null, card)))
  expect(place.textContent).toContain('it replaces the sign-in of "root", which db and shop use too.')
  act(() => page.unmount())
})
