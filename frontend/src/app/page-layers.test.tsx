import { act } from 'react'
import { createRoot } from 'react-dom/client'
import { createMemoryRouter, RouterProvider, useLocation } from 'react-router'
import { expect, test, vi } from 'vitest'

import { PageLayers } from './page-layers'

vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true)

const Place = () => <p>{useLocation().pathname}</p>

test('a page that leaves stays as it was, out of reach, until it has faded', async () => {
  const fades: (() => void)[] = []
  Object.assign(Element.prototype, {
    getAnimations: () => [],
    animate: () => ({ finished: new Promise<void>(done => fades.push(done)) }),
  })
  const Root = () => (
    <PageLayers
      keyOf={matches => matches[1]!.route.id}
      exitOf={matches => (matches[1]!.route.handle === 'at once' ? undefined : { duration: 10 })}
    />
  )
  const router = createMemoryRouter(
    [
      {
        Component: Root,
        children: [
          { id: 'a', path: '/:name', Component: Place },
          { id: 'b', path: '/b', Component: Place, handle: 'at once' },
        ],
      },
    ],
    { initialEntries: ['/a1'] },
  )
  const page = document.createElement('div')
  document.body.append(page)
  act(() => createRoot(page).render(<RouterProvider router={router} />))
  const go = (path: string) => act(() => router.navigate(path))
  const shown = () =>
    [...page.querySelectorAll('p')].map(({ textContent, parentElement }) => [
      textContent,
      parentElement!.hasAttribute('inert'),
    ])

  await go('/a2')
  expect(shown()).toEqual([['/a2', false]])
  await go('/b')
  expect(shown()).toEqual([
    ['/b', false],
    ['/a2', true],
  ])
  await vi.waitFor(() => expect(fades).toHaveLength(1))
  await act(async () => fades[0]!())
  expect(shown()).toEqual([['/b', false]])
  await go('/a3')
  expect(shown()).toEqual([['/a3', false]])
})
