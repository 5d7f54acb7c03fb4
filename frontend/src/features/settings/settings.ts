import * as readers from '@/bridge/readers'
import { parseTheme, type ThemeId } from '@/ui/themes'

import { readFont, usualFont } from './terminal-fonts'

/** `initial` holds until a value is stored. `read` checks a stored value, and gives undefined if it isn't valid. */
interface Setting<T> {
  initial: T
  read: readers.Reader<T>
}

const choice = <T extends string>(initial: T, ...others: T[]): Setting<T> => ({
  initial,
  read: stored => [initial, ...others].find(value => value === stored),
})

const flag = (initial: boolean): Setting<boolean> => ({ initial, read: readers.flag })

const text = (initial: string): Setting<string> => ({ initial, read: readers.text })

const texts: Setting<string[]> = { initial: [], read: readers.listOf(readers.text) }

/** A choice for each account or host, by its id. One that can't be understood counts as not made. */
const byId = <T>({ read }: Setting<T>): Setting<Record<string, T>> => ({
  initial: {},
  read: stored => {
    if (typeof stored !== 'object' || stored === null) return undefined
    const choices = Object.entries(stored).map(([id, value]) => [id, read(value)])
    return Object.fromEntries(choices.filter(([, choice]) => choice !== undefined))
  },
})

const whole = (initial: number, least: number, most: number): Setting<number> => ({
  initial,
  read: stored => (Number.isInteger(stored) ? Math.min(most, Math.max(least, stored as number)) : undefined),
})

/** A member that can't be understood leaves the others as they are. */
function group<T extends object>(members: { [K in keyof T]: Setting<T[K]> }): Setting<T> {
  const each = (value: (setting: Setting<unknown>, key: string) => unknown) =>
    Object.fromEntries(
      Object.entries<Setting<unknown>>(members).map(([key, setting]) => [key, value(setting, key)]),
    ) as T
  return {
    initial: each(setting => setting.initial),
    read: stored =>
      typeof stored === 'object' && stored !== null
        ? each((setting, key) => setting.read((stored as Record<string, unknown>)[key]) ?? setting.initial)
        : undefined,
  }
}

export const fontSizes = { least: 8, most: 32 }

/**
 * The settings of this device, by their names in its store. The back end reads `sshKeepalive`, `sshHostKeyPolicy`,
 * `sessionLogsByUser` and `selfHostedUrl` itself, and takes a choice that it doesn't know for the first one: a new
 * choice has to be added there, too.
 */
export const settings = {
  theme: { initial: 'dark' as ThemeId, read: parseTheme },
  startPage: choice('hosts', 'vault', 'sftp'),
  showSidebarToggle: flag(false),
  sidebarCollapsed: flag(false),
  allowMixedTabs: flag(false),
  showHiddenFiles: flag(false),
  scrolling: group({
    speed: choice('normal', 'very-slow', 'slow', 'fast', 'very-fast'),
    smoothing: choice('medium', 'off', 'short', 'long'),
  }),
  terminal: group({
    fontFamily: { initial: usualFont as string, read: readFont },
    fontSize: whole(13, fontSizes.least, fontSizes.most),
    scrollback: whole(5000, 100, 100_000),
    cursorStyle: choice('block', 'bar', 'underline'),
  }),
  sshKeepalive: choice('30s', 'off', '15s', '60s'),
  sshHostKeyPolicy: choice('password', 'always', 'refuse'),
  autoUnlockByUser: byId(flag(false)),
  sessionLogsByUser: byId(flag(false)),
  hostSessionLogs: byId(byId(choice('on', 'off'))),
  tunnelStickToSessionByUser: byId(byId(texts)),
  /** Where the forwards in `tunnelStickToSessionByUser` led when they were chosen. */
  stickyForwardRoutes: byId(byId(byId(text('')))),
  /** Whether the settings sync between the account's devices. Null until the person was asked. */
  settingsSync: { ...flag(false), initial: null as boolean | null },
  serverMode: choice('cloud', 'standalone'),
  selfHostedUrl: text(''),
}

export type Settings = { [K in keyof typeof settings]: (typeof settings)[K]['initial'] }
