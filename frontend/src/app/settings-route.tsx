import { useEffect } from 'react'
import { useNavigate, useParams, useSearchParams } from 'react-router'

import { useImportWish } from '@/features/backup/import-wish'
import { openSettingsAt, settingsSectionFor } from '@/features/settings/dialog-store'

import { homePath } from './areas'
import type { NavigationState } from './use-active-tab'

/** The settings have addresses, but no page: they open over the hosts. */
export function SettingsRoute() {
  const { section } = useParams()
  const navigate = useNavigate()
  const isForImport = useSearchParams()[0].has('import')
  useEffect(() => {
    if (isForImport) useImportWish.setState({ isWanted: true })
    void openSettingsAt(section && settingsSectionFor(section))
    const state: NavigationState = { keepsActiveTab: true }
    void navigate(homePath, { replace: true, state })
  }, [])
  return null
}
