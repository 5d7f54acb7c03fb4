import { create } from 'zustand'

import { callCommand, isMainWindow, listenEvent } from '@/bridge'
import { settingsUnread } from '@/ui/notices'
import type { ThemeId } from '@/ui/themes'

import { tellUnsaved } from './dialog-store'
import { settings, type Settings } from './settings'

type Key = keyof Settings

const store = 'settings.local.json'

const initial = Object.fromEntries(
  Object.entries(settings).map(([key, setting]) => [key, setting.initial]),
) as Settings

/** The settings of this device. They are the initial ones until `_initialized`. */
export const useSettingsStore = create<Settings & { _initialized: boolean }>(() => ({
  ...initial,
  _initialized: false,
}))

let loading: Promise<void> | undefined

export function loadLocalSettings(): Promise<void> {
  return (loading ??= load().catch(failure => {
    console.error('[Settings] Failed to load local settings:', failure)
    if (isMainWindow()) settingsUnread('settings', failure)
  }))
}

async function load() {
  const following = followOtherWindows()
  const entries = await callCommand('plugin:store|entries', { store })
  for (const [key, value] of entries) takeStored(key, value)
  useSettingsStore.setState({ _initialized: true })
  await following
}

/** Applies a setting and saves it. When it can't be saved it holds until the program ends, and a notice says so. */
export async function changeSetting<K extends Key>(key: K, value: Settings[K]): Promise<boolean> {
  useSettingsStore.setState({ [key]: value })
  saves.set(key, (saves.get(key) ?? 0) + 1)
  try {
    await callCommand('plugin:store|set', { store, key, value })
    return true
  } catch (failure) {
    tellUnsaved(failure)
    return false
  } finally {
    endSave(key)
  }
}

export async function setTheme(theme: ThemeId) {
  if (await changeSetting('theme', theme)) console.info('[Settings] Theme saved:', theme)
}

// While this window saves a setting, events with its earlier values still arrive. Only the last of them is applied,
// when all saves have ended.
const saves = new Map<string, number>()
const heardMeanwhile = new Map<string, unknown>()

function endSave(key: string) {
  const left = (saves.get(key) ?? 0) - 1
  saves.set(key, left)
  if (left > 0 || !heardMeanwhile.has(key)) return
  takeStored(key, heardMeanwhile.get(key))
  heardMeanwhile.delete(key)
}

async function followOtherWindows() {
  try {
    await listenEvent('store-changed', ({ payload }) => {
      if (payload.store !== store) return
      const value = payload.exists ? payload.value : initial[payload.key as Key]
      if (saves.get(payload.key)) heardMeanwhile.set(payload.key, value)
      else takeStored(payload.key, value)
    })
  } catch (failure) {
    console.warn('[Settings] Changes from other windows not followed:', failure)
  }
}

function takeStored(key: string, stored: unknown) {
  if (!Object.hasOwn(settings, key)) return
  const value = settings[key as Key].read(stored)
  if (value === undefined) console.warn(`[Settings] Ignoring an invalid stored ${key}`)
  else if (JSON.stringify(value) !== JSON.stringify(useSettingsStore.getState()[key as Key]))
    useSettingsStore.setState({ [key]: value })
}
