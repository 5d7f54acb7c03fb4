import { createBrowserRouter, Navigate, redirect, type RouteObject } from 'react-router'
import { RouterProvider } from 'react-router/dom'

import { CreatePage } from '@/features/account/create-page'
import { ProtectedLayout } from '@/features/account/protected-layout'
import { RecoverPage } from '@/features/account/recover-page'
import { SignInPage } from '@/features/account/sign-in-page'
import { loadLocalSettings, useSettingsStore } from '@/features/settings/settings-store'

import { AppShell } from './app-shell'
import { AuthLayout } from './auth-layout'
import { areas, homePath, startPagePath, useAreas, type Area } from './areas'
import { NotFoundPage, RouteErrorPage } from './error-pages'
import { RootLayout, type PageHandle } from './root-layout'
import { SettingsRoute } from './settings-route'

const leavesAtOnce: PageHandle = { leavesAtOnce: true }

function AreaPage({ area }: { area: Area }) {
  return useAreas().includes(area) ? <area.page /> : <Navigate to={homePath} replace />
}

const pages: RouteObject[] = areas.map(area => ({ path: area.path, element: <AreaPage area={area} /> }))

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
      {
        Component: AuthLayout,
        children: [
          { path: 'auth', loader: () => redirect('/auth/sign-in') },
          { path: 'auth/sign-in', Component: SignInPage },
          { path: 'auth/local', Component: CreatePage },
          { path: 'auth/local/recover', Component: RecoverPage },
        ],
      },
      ...development,
      { path: '*', Component: NotFoundPage },
    ],
  },
])

export const Pages = () => <RouterProvider router={router} />
