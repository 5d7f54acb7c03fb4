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

test('another window asks the main one, which may first have to load', async () => {
  let isOpen = true
  const { calls, send } = fakeShell(command => {
    if (command === 'plugin:window|outer_size' && !isOpen) throw 'gone'
  }, 'detached-1')
  const requests = () =>
    calls.map(({ command }) => command).filter(command => !/listen|outer_size/.test(command))
  await openSettingsAt('ssh')
  expect(calls.at(-1)?.args).toEqual({
    target: { kind: 'AnyLabel', label: 'main' },
    event: 'main-window:open-settings',
    payload: { section: 'ssh' },
  })
  isOpen = false
  const asked = openSettingsAt()
  await vi.waitFor(() =>
    expect(requests()).toEqual(['show_main_window', 'plugin:event|emit_to', 'show_main_window']),
  )
  send(1, { event: 'main-window:listens', id: 1, payload: null })
  await asked
  expect(requests().at(-1)).toBe('plugin:event|emit_to')
  expect(useSettingsDialog.getState().open).toBe(false)
})
