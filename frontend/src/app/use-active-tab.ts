import { useEffect, useRef } from 'react'
import { useLocation, useNavigate } from 'react-router'

import { useSessionStore } from '@/features/session/store'
import type { Tab } from '@/features/session/types'
import { reportFailure } from '@/ui/notices'

import { homePath, startPagePath } from './areas'

/** Set by a navigation that must not take the person away from the tab that they look at. */
export interface NavigationState {
  keepsActiveTab?: boolean
}

const pageOf = (tab: Tab | undefined) => (tab?.type === 'page' ? startPagePath(tab.metadata.page) : undefined)

/** Keeps the page and the tabs of the window together: either a page shows or the active tab does. */
export function useActiveTab() {
  const location = useLocation()
  const navigate = useNavigate()
  const tab = useSessionStore(store => store.getActiveTab())
  const count = useSessionStore(store => store.getCurrentWindow()?.tabIds.length ?? 0)
  const lastLocation = useRef(location)
  const lastCount = useRef(0)

  useEffect(() => {
    useSessionStore.getState().initialize().catch(reportFailure('Could not read the tabs'))
  }, [])

  // A tab can stand for a page, such as the vault. That page opens when the tab becomes active.
  useEffect(() => {
    const page = pageOf(tab)
    if (page && page !== location.pathname) void navigate(page)
  }, [tab?.id, tab?.type])

  useEffect(() => {
    const isNew = lastLocation.current !== location
    lastLocation.current = location
    const { keepsActiveTab } = (location.state ?? {}) as NavigationState
    const passesThrough = keepsActiveTab || location.pathname.startsWith('/settings')
    if (!isNew || !tab || passesThrough || pageOf(tab) === location.pathname) return
    useSessionStore.getState().setActiveTab(null).catch(reportFailure('Could not leave the tab'))
  }, [location])

  useEffect(() => {
    // When the last tab has closed, the hosts show. If the person opens another tab meanwhile, that tab stays active.
    const state: NavigationState = { keepsActiveTab: true }
    if (lastCount.current > 0 && count === 0) void navigate(homePath, { state })
    lastCount.current = count
  }, [count])
}
