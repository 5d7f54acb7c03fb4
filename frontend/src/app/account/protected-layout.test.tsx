import { act } from 'react'
import { createRoot } from 'react-dom/client'
import { createMemoryRouter, RouterProvider } from 'react-router'
import { expect, test, vi } from 'vitest'

import { PageLayers } from '../page-layers'
import { ProtectedLayout } from './protected-layout'
import { useGuard } from './stage'

vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true)

const runs = vi.hoisted(() => vi.fn())
vi.mock('./guard', () => ({ runGuard: runs, stopGuard: () => {} }))

test('whoever signs in before the pages of the vault have faded is let in too', async () => {
  Object.assign(Element.prototype, {
    getAnimations: () => [],
    animate: () => ({ finished: new Promise(() => {}) }), // it fades for as long as the test lasts
  })
  const Root = () => <PageLayers keyOf={matches => matches[1]!.route.id} exitOf={() => ({ duration: 10 })} />
  const children = [
    { path: '/hosts', element: <ProtectedLayout>the vault</ProtectedLayout> },
    { path: '/sign-in', element: <p>Sign in</p> },
  ]
  const router = createMemoryRouter([{ Component: Root, children }], { initialEntries: ['/hosts'] })
  const root = createRoot(document.body.appendChild(document.createElement('div')))
  await act(async () => root.render(<RouterProvider router={router} />))
  expect(runs).toHaveBeenCalledTimes(1)

  await act(async () => useGuard.setState({ stage: { name: 'redirect', to: '/sign-in' } }))
  expect(router.state.location.pathname).toBe('/sign-in')
  expect(runs).toHaveBeenCalledTimes(1)
  await act(async () => router.navigate('/hosts'))
  expect(runs).toHaveBeenCalledTimes(2)
  act(() => root.unmount())
})
