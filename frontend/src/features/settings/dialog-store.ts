import { create } from 'zustand'

import { emitEventTo, errorText, isMainWindow, tellMainWindow } from '@/bridge'
import { settingSaveFailed } from '@/ui/notices'

const sectionNames = [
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

export const useSettingsDialog = create(() => ({
  open: false,
  section: 'account' as SectionName,
  /** Why the last change was not saved. */
  unsaved: '',
}))

export const closeSettings = () => useSettingsDialog.setState({ open: false, unsaved: '' })

/** The notice can lie behind the dialog, which then says it as well. */
export function tellUnsaved(failure: unknown) {
  settingSaveFailed(failure)
  useSettingsDialog.setState(({ open }) => ({ unsaved: open ? errorText(failure) : '' }))
}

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
  await tellMainWindow(label => emitEventTo(label, 'main-window:open-settings', { section: section ?? null }))
}
