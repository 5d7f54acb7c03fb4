import { Suspense } from 'react'
import { createBrowserRouter, Navigate, redirect, type RouteObject } from 'react-router'
import { RouterProvider } from 'react-router/dom'

import { CreatePage } from '@/features/account/create-page'
import { ProtectedLayout } from './account/protected-layout'
import { RecoverPage } from '@/features/account/recover-page'
import { SwitchingPage } from './account/switching-page'
import { loadLocalSettings, useSettingsStore } from '@/features/settings/settings-store'

import { AppShell } from './app-shell'
import { AuthLayout } from './auth-layout'
import { areas, homePath, startPagePath, useAreas, type Area } from './areas'
import { NotFoundPage, RouteErrorPage } from './error-pages'
import { RootLayout, type PageHandle } from './root-layout'
import { SettingsRoute } from './settings-route'
import { signInRoutes } from './sign-in/routes'
import { TeamsRoute } from './teams/routes'

const leavesAtOnce: PageHandle = { leavesAtOnce: true }

function AreaPage({ area }: { area: Area }) {
  if (!useAreas().includes(area)) return <Navigate to={homePath} replace />
  return (
    <Suspense>
      <area.page />
    </Suspense>
  )
}

// The pages of teams stand outside of `AreaPage`, as they say themselves why a local account has no teams.
const pages: RouteObject[] = [
  ...areas
    .filter(({ page }) => page !== TeamsRoute)
    .map(area => ({ path: area.path, element: <AreaPage area={area} /> })),
  { path: '/teams/:teamId?', Component: TeamsRoute },
]

const development: RouteObject[] = import.meta.env.DEV
  ? [
      { path: 'gallery', lazy: async () => ({ Component: (await import('./gallery')).Gallery }) },
      {
        Component: AuthLayout,
        children: [
          { path: 'gallery/screen', lazy: async () => ({ Component: (await import('./gallery')).Screen }) },
        ],
      },
    ]
  : []

export const router = createBrowserRouter([
  {
    path: '/',
    Component: RootLayout,
    ErrorBoundary: RouteErrorPage,
    children: [
      {
        index: true,
        element: null,
        HydrateFallback: () => null,
        handle: leavesAtOnce,
        loader: async () => {
          await loadLocalSettings()
          return redirect(startPagePath(useSettingsStore.getState().startPage))
        },
      },
      {
        element: (
          <ProtectedLayout>
            <AppShell />
          </ProtectedLayout>
        ),
        handle: leavesAtOnce,
        children: [
          ...pages,
          { path: 'settings', Component: SettingsRoute },
          { path: 'settings/:section', Component: SettingsRoute },
        ],
      },
      { path: 'switching', Component: SwitchingPage, handle: { lifts: true } satisfies PageHandle },
      {
        Component: AuthLayout,
        children: [
          { path: 'auth', loader: () => redirect('/auth/sign-in') },
          ...signInRoutes,
          { path: 'auth/local', Component: CreatePage },
          { path: 'auth/local/recover', Component: RecoverPage },
        ],
      },
      {
        path: 'detached',
        HydrateFallback: () => null,
        lazy: async () => ({ Component: (await import('./detached/detached-page')).DetachedPage }),
      },
      ...development,
      { path: '*', Component: NotFoundPage },
    ],
  },
])

export const Pages = () => <RouterProvider router={router} />
