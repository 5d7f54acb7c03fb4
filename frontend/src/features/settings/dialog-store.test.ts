import { beforeEach, expect, test, vi } from 'vitest'

import { fakeShell } from '@/bridge/fake-shell'

import { openSettingsAt, settingsSectionFor, useSettingsDialog } from './dialog-store'

beforeEach(() => useSettingsDialog.setState({ open: false, section: 'account' }))

test.each([
  ['terminal', 'terminal'],
  ['general', 'behavior'],
  ['licenses', 'privacy'],
  ['constructor', 'account'],
  [undefined, 'account'],
])('%s opens %s', (name, section) => expect(settingsSectionFor(name)).toBe(section))

test('without a section an open dialog stays where it is', async () => {
  fakeShell()
  await openSettingsAt('ssh')
  await openSettingsAt()
  expect(useSettingsDialog.getState()).toEqual({ open: true, section: 'ssh', unsaved: '' })
  useSettingsDialog.setState({ open: false })
  await openSettingsAt()
  expect(useSettingsDialog.getState()).toEqual({ open: true, section: 'account', unsaved: '' })
})

test('another window asks the main one, and only logs when that fails', async () => {
  vi.spyOn(console, 'warn').mockReturnValue()
  const { calls } = fakeShell(() => Promise.reject('no'), 'detached-1')
  await openSettingsAt('ssh')
  expect(calls).toEqual([
    { command: 'show_main_window', args: {} },
    {
      command: 'plugin:event|emit_to',
      args: {
        target: { kind: 'AnyLabel', label: 'main' },
        event: 'main-window:open-settings',
        payload: { section: 'ssh' },
      },
    },
  ])
  expect(vi.mocked(console.warn).mock.calls).toEqual([
    ['[MainWindow] Not shown:', 'no'],
    ['[Settings] Not requested from the main window:', 'no'],
  ])
  expect(useSettingsDialog.getState().open).toBe(false)
})
