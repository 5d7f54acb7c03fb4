import { act } from 'react'
import { createRoot } from 'react-dom/client'
import { MemoryRouter } from 'react-router'
import { expect, test, vi } from 'vitest'

import { fakeShell } from '@/bridge/fake-shell'
import { TooltipProvider } from '@/ui/tooltip'

import { useAccount } from '@/features/account/store'

import { AccountSection } from './account-settings'

vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true)

test('an account whose deletion is cancelled while the password is checked stays', async () => {
  const checked = Promise.withResolvers<null>()
  const { calls } = fakeShell(command => {
    if (command === 'session_get_state') return { windows: {}, tabs: {}, version: 0 }
    return command === 'km_local_vault_unlock' ? checked.promise : null
  })
  const account = { displayName: 'Home', hasPassword: false, recoveryConfirmed: true, autoUnlocks: false }
  useAccount.setState({ account: { userId: 'u', ...account } })
  const root = createRoot(document.body.appendChild(document.createElement('div')))
  await act(async () =>
    root.render(
      <MemoryRouter>
        <TooltipProvider>
          <AccountSection />
        </TooltipProvider>
      </MemoryRouter>,
    ),
  )
  const press = (text: string) =>
    act(async () => [...document.querySelectorAll('button')].find(b => b.textContent === text)!.click())
  await press('Delete account…')
  await act(async () => document.querySelector<HTMLElement>('[role=checkbox]')!.click())
  await press('Delete account')
  expect(calls.map(({ command }) => command)).toContain('km_local_vault_unlock')
  await press('Cancel')
  await act(async () => checked.resolve(null))
  await act(() => new Promise(resolve => setTimeout(resolve, 20)))
  expect(calls.map(({ command }) => command)).not.toContain('km_logout')
  act(() => root.unmount())
})
