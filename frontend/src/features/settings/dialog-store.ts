import { create } from 'zustand'

import { emitEventTo, isMainWindow, mainWindow, showMainWindow } from '@/bridge'

export const sectionNames = [
  'account',
  'security',
  'organization',
  'appearance',
  'behavior',
  'terminal',
  'keyboard',
  'ssh',
  'files',
  'ai-agents',
  'sync',
  'backup',
  'workspaces',
  'version',
  'privacy',
] as const

export type SectionName = (typeof sectionNames)[number]

/** Names of earlier versions that links may still hold. */
const earlierNames: Record<string, SectionName> = {
  'file-associations': 'files',
  notifications: 'account',
  licenses: 'privacy',
  general: 'behavior',
  vault: 'backup',
}

export function settingsSectionFor(name?: string | null): SectionName {
  if (name && Object.hasOwn(earlierNames, name)) return earlierNames[name]!
  return sectionNames.find(known => known === name) ?? 'account'
}

export const useSettingsDialog = create<{ open: boolean; section: SectionName }>(() => ({
  open: false,
  section: 'account',
}))

export const closeSettings = () => useSettingsDialog.setState({ open: false })

/** Opens the settings in the main window. Without a section, an open dialog stays where it is. */
export async function openSettingsAt(section?: string | null) {
  if (isMainWindow()) {
    const { open, section: shown } = useSettingsDialog.getState()
    useSettingsDialog.setState({
      open: true,
      section: open && !section ? shown : settingsSectionFor(section),
    })
    return
  }
  await showMainWindow()
  try {
    await emitEventTo(mainWindow, 'main-window:open-settings', { section: section ?? null })
  } catch (failure) {
    console.warn('[Settings] Not requested from the main window:', failure)
  }
}
