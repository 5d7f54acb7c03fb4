import { createBrowserRouter, redirect, type RouteObject } from 'react-router'

import { loadLocalSettings, useSettingsStore } from '@/features/settings/settings-store'

import { AppShell } from './app-shell'
import { AuthLayout } from './auth-layout'
import { areas, homePath, startPagePath } from './areas'
import { NotFoundPage, RouteErrorPage } from './error-pages'
import { RootLayout, type PageHandle } from './root-layout'
import { SettingsRoute } from './settings-route'
import { StartPage } from './start-page'

const leavesAtOnce: PageHandle = { leavesAtOnce: true }

const pages: RouteObject[] = areas.map(({ path, page }) => ({ path, Component: page }))
if (!areas.some(({ path }) => path === homePath)) pages.push({ path: homePath, Component: StartPage })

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
        Component: AppShell,
        handle: leavesAtOnce,
        children: [
          ...pages,
          { path: 'settings', Component: SettingsRoute },
          { path: 'settings/:section', Component: SettingsRoute },
        ],
      },
      ...development,
      { path: '*', Component: NotFoundPage },
    ],
  },
])
