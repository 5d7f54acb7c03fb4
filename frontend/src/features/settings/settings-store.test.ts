import { beforeEach, expect, test, vi } from 'vitest'

import { fakeShell } from '@/bridge/fake-shell'
import { toast } from '@/ui/notices'

const store = 'settings.local.json'

beforeEach(() => {
  vi.resetModules()
  for (const method of ['info', 'warn', 'error'] as const) vi.spyOn(console, method).mockReturnValue()
})

/** The page's settings over a store that holds `stored`, and what another window would send. */
async function open(stored: object, save: (value: any) => unknown = () => null) {
  const shell = fakeShell((command, args) => {
    if (command === 'plugin:store|entries') return Object.entries(stored)
    return command === 'plugin:store|set' ? save(args.value) : 1
  })
  const settings = await import('./settings-store')
  await settings.loadLocalSettings()
  const send = (key: string, value?: unknown) =>
    shell.send(1, { payload: { store, key, value, exists: value !== undefined } })
  return { ...settings, ...shell, send, now: settings.useSettingsStore.getState }
}

test('stored settings are read, retired ones replaced, and what makes no sense left out', async () => {
  const { now } = await open({
    theme: 'icy-blue',
    startPage: 'mars',
    showSidebarToggle: 'yes',
    scrolling: { speed: 'fast', smoothing: 7 },
    terminal: { fontSize: 900, fontFamily: 'Wingdings' },
    unknown: 1,
  })
  expect(now()).toMatchObject({
    _initialized: true,
    theme: 'nord',
    startPage: 'hosts',
    showSidebarToggle: false,
    scrolling: { speed: 'fast', smoothing: 'medium' },
    terminal: { fontSize: 32, fontFamily: 'Menlo, Monaco, "Courier New", monospace', scrollback: 5000 },
  })
  expect(vi.mocked(console.warn).mock.calls).toEqual([
    ['[Settings] Ignoring an invalid stored startPage'],
    ['[Settings] Ignoring an invalid stored showSidebarToggle'],
  ])
})

test('the file is read once, and a failure leaves the defaults', async () => {
  const { calls } = fakeShell(() => Promise.reject('not open'))
  const { loadLocalSettings, useSettingsStore } = await import('./settings-store')
  await Promise.all([loadLocalSettings(), loadLocalSettings()])
  expect(calls.filter(({ command }) => command === 'plugin:store|entries')).toHaveLength(1)
  expect(useSettingsStore.getState()).toMatchObject({ _initialized: false, theme: 'dark' })
  expect(console.error).toHaveBeenCalledWith('[Settings] Failed to load local settings:', 'not open')
  expect(toast.getToasts()).toMatchObject([{ title: 'Could not read your settings', duration: Infinity }])
  toast.dismiss()
})

test('a change applies at once and is saved; what the store tells meanwhile never brings back an old value', async () => {
  const answers: (() => void)[] = []
  const { changeSetting, calls, now, send } = await open(
    {},
    () => new Promise<void>(done => answers.push(done)),
  )
  const saved = [changeSetting('startPage', 'vault'), changeSetting('startPage', 'sftp')]
  expect(now().startPage).toBe('sftp')
  expect(calls.at(-1)?.args).toEqual({ store, key: 'startPage', value: 'sftp' })

  send('startPage', 'vault')
  answers[0]?.()
  await saved[0]
  expect(now().startPage).toBe('sftp')
  send('startPage', 'sftp')
  send('startPage', 'hosts') // another window was later
  answers[1]?.()
  await saved[1]
  expect(now().startPage).toBe('hosts')
})

test('other windows are followed, also when they take a setting back', async () => {
  const { now, send } = await open({ theme: 'nord' })
  send('theme', 'light')
  expect(now().theme).toBe('light')
  send('theme')
  expect(now().theme).toBe('dark')
})

test('what can not be saved holds all the same, and a notice says so', async () => {
  const { changeSetting, now } = await open({}, () => Promise.reject('disk full'))
  await changeSetting('theme', 'nord')
  expect(now().theme).toBe('nord')
  expect(toast.getToasts()).toMatchObject([{ title: 'Could not save the setting' }])
})
