import { fontSizes, settings } from './settings'
import { changeSetting, useSettingsStore } from './settings-store'
import { useShortcuts } from './shortcut-store'

/** The keys that make the text of every terminal larger and smaller. */
export function useTerminalTextSize() {
  const set = (size: (now: number) => number) => () => {
    const { terminal } = useSettingsStore.getState()
    const fontSize = Math.min(fontSizes.most, Math.max(fontSizes.least, size(terminal.fontSize)))
    if (fontSize !== terminal.fontSize) void changeSetting('terminal', { ...terminal, fontSize })
  }
  useShortcuts({
    largerText: set(size => size + 1),
    smallerText: set(size => size - 1),
    normalText: set(() => settings.terminal.initial.fontSize),
  })
}
