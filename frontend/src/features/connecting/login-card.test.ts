import { act, createElement } from 'react'
import { createRoot } from 'react-dom/client'
import { expect, test, vi } from 'vitest'

import { fakeShell } from '@/bridge/fake-shell'
import { TooltipProvider } from '@/ui/tooltip'

import { useAccount } from '../account/store'
import { useHosts } from '../hosts/store'
import type { Host } from '../hosts/types'
import { useVault, type Entry } from '../records/vault-store'
import { likelyIdentity, LoginCard } from './login-card'
import { questionFor } from './logins'

const entry = (entryId: string, username: string, more?: Partial<Entry>) =>
  ({ entryId, entryType: 'identity', label: entryId, username, teamId: null, ...more }) as Entry

const ada = entry('ada', 'ada')
const adaAtWeb = entry('kept', 'ada', { label: 'ada@web' })
const root = entry('root', 'root')

test.each<[string, Entry[], Partial<Host>, string | undefined]>([
  ['what a move has left behind', [ada, adaAtWeb, root], {}, 'kept'],
  ["the only one of the host's user", [ada, root], {}, 'ada'],
  ['the only one, for a host that names no user', [ada], { username: '' }, 'ada'],
  ['none of several', [ada, entry('other', 'ada')], {}, undefined],
  [
    "none of another user, of a team's, and no key",
    [root, entry('t', 'ada', { teamId: 't' })],
    {},
    undefined,
  ],
  ["none for one's own host, which has what it needs", [adaAtWeb], { teamId: null }, undefined],
])('a team host without a sign-in is offered %s', (_, entries, more, expected) => {
  useVault.setState({ entries: new Map(entries.map(entry => [entry.entryId, entry])) })
  const host = { id: 'web', name: 'web', username: 'ada', teamId: 't', authType: 'none', ...more } as Host
  expect(likelyIdentity(host)).toBe(expected)
})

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
