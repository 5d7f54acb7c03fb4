import { act, createElement } from 'react'
import { createRoot } from 'react-dom/client'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'

import { fakeShell } from '@/bridge/fake-shell'

import { actionOf, changeShortcut, loadShortcuts, useShortcutKeys, useShortcuts } from './shortcut-store'
import { familyOf, keysOf, refusalOf } from './shortcuts'

vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true)

type Held = 'ctrlKey' | 'altKey' | 'shiftKey' | 'metaKey'

const press = (key: string, code: string, ...held: Held[]) =>
  new KeyboardEvent('keydown', {
    key,
    code,
    bubbles: true,
    cancelable: true,
    ...Object.fromEntries(held.map(name => [name, true])),
  })

test.each<[key: string, code: string, keys: string | undefined, ...held: Held[]]>([
  ['T', 'KeyT', 'Ctrl+Shift+T', 'ctrlKey', 'shiftKey'],
  ['z', 'KeyY', 'Ctrl+Z', 'ctrlKey'], // a German keyboard
  ['Е', 'KeyT', 'Ctrl+Shift+T', 'ctrlKey', 'shiftKey'], // a Russian one
  ['Unidentified', 'Tab', 'Ctrl+Shift+Tab', 'ctrlKey', 'shiftKey'],
  ['<', 'Comma', 'Ctrl+Shift+Comma', 'ctrlKey', 'shiftKey'],
  ['=', 'Equal', 'Ctrl+Plus', 'ctrlKey'],
  ['+', 'Equal', 'Ctrl+Plus', 'ctrlKey', 'shiftKey'],
  ['+', 'BracketRight', 'Ctrl+Plus', 'ctrlKey'],
  ['+', 'NumpadAdd', 'Ctrl+Plus', 'ctrlKey'],
  ['-', 'Slash', 'Ctrl+Minus', 'ctrlKey'],
  ['&', 'Digit1', 'Alt+1', 'altKey'], // a French one, as the next
  ['-', 'Digit6', 'Alt+6', 'altKey'],
  ['-', 'Digit6', 'Ctrl+Minus', 'ctrlKey'],
  [']', 'Minus', 'Ctrl+]', 'ctrlKey'],
  ['@', 'Digit0', 'Ctrl+@', 'ctrlKey'],
  [',', 'KeyM', 'Ctrl+Comma', 'ctrlKey'],
  [';', 'Comma', 'Ctrl+Semicolon', 'ctrlKey'],
  ['ArrowLeft', 'ArrowLeft', 'Ctrl+Shift+Left', 'ctrlKey', 'shiftKey'],
  ['F2', 'F2', 'F2'],
  ['Control', 'ControlLeft', undefined, 'ctrlKey'],
  ['Shift', 'ShiftRight', undefined, 'ctrlKey', 'shiftKey'],
])('%s on %s is %s', (key, code, keys, ...held) => {
  expect(keysOf(press(key, code, ...held))).toBe(keys)
})

test('keys of a family share a shortcut, and some keys can be none', () => {
  expect(['Alt+7', 'Alt+0', 'Ctrl+Shift+Up', 'F1'].map(familyOf)).toEqual([
    'Alt+1-9',
    'Alt+0',
    'Ctrl+Shift+Arrows',
    'F1',
  ])
  const refused = ['Ctrl+C', 'A', 'Shift+A', 'Enter'].map(refusalOf)
  expect(refused.every(Boolean)).toBe(true)
  expect(['Ctrl+Shift+C', 'Ctrl+Comma', 'Alt+X', 'F5', 'Shift+F5'].map(refusalOf).some(Boolean)).toBe(false)
})

const goToTab = vi.fn()
const focusPane = vi.fn()
const copy = vi.fn()

function Page() {
  useShortcutKeys()
  useShortcuts({ goToTab, focusPane, copy })
  return createElement('input')
}

let root: ReturnType<typeof createRoot>
beforeEach(() => {
  vi.clearAllMocks()
  fakeShell()
  root = createRoot(document.body.appendChild(document.createElement('div')))
  act(() => root.render(createElement(Page)))
})
afterEach(() => {
  act(() => root.unmount())
  document.body.replaceChildren()
})

/** Whether the page's own code saw the press. */
function reachesPage(event: KeyboardEvent, target: Element = document.body) {
  const seen = vi.fn()
  target.addEventListener('keydown', seen, { once: true })
  target.dispatchEvent(event)
  return seen.mock.calls.length > 0
}

test('a shortcut is handled before anything else sees its keys; all others pass', () => {
  const alt3 = press('3', 'Digit3', 'altKey')
  expect(reachesPage(alt3)).toBe(false)
  expect(alt3.defaultPrevented).toBe(true)
  expect(goToTab).toHaveBeenCalledExactlyOnceWith('3')

  expect(reachesPage(press('c', 'KeyC', 'ctrlKey'))).toBe(true)
  expect(reachesPage(press('T', 'KeyT', 'ctrlKey', 'shiftKey'))).toBe(true) // nobody opens tabs here
  copy.mockReturnValueOnce(false)
  expect(reachesPage(press('C', 'KeyC', 'ctrlKey', 'shiftKey'))).toBe(true)
})

test('a text field keeps the keys that select in it, and an open dialog keeps all', () => {
  const right = () => press('ArrowRight', 'ArrowRight', 'ctrlKey', 'shiftKey')
  const field = document.querySelector('input')!
  expect(reachesPage(right(), field)).toBe(true)
  // Somebody who goes on from a pane's question for a password would type the next one into it.
  field.dataset.paneFocus = ''
  expect(reachesPage(right(), field)).toBe(false)
  expect(focusPane).toHaveBeenCalledExactlyOnceWith('Right')
  expect(reachesPage(press('C', 'KeyC', 'ctrlKey', 'shiftKey'), field)).toBe(true)
  field.value = 'text'
  expect(reachesPage(right(), field)).toBe(true)
  expect(reachesPage(right())).toBe(false)
  expect(focusPane).toHaveBeenCalledTimes(2)

  document.body.insertAdjacentHTML('beforeend', '<div role="dialog" data-open></div>')
  expect(reachesPage(right())).toBe(true)
})

test('keys that are held down go on stepping, and do all else once', () => {
  const held = (key: string, code: string, ...held: Held[]) => {
    const event = press(key, code, ...held)
    Object.defineProperty(event, 'repeat', { value: true })
    return event
  }
  expect(reachesPage(held('ArrowRight', 'ArrowRight', 'ctrlKey', 'shiftKey'))).toBe(false)
  expect(focusPane).toHaveBeenCalledOnce()
  expect(reachesPage(held('C', 'KeyC', 'ctrlKey', 'shiftKey'))).toBe(false)
  expect(copy).not.toHaveBeenCalled()
})

test('a changed shortcut is saved, told to other windows and read again', async () => {
  const stored = new Map<string, unknown>([
    ['copy', 'Alt+C'],
    ['paste', 7],
    ['fly', 'Alt+F'],
  ])
  const { calls } = fakeShell((command, args) => {
    if (command === 'plugin:store|entries') return [...stored]
    if (command === 'plugin:store|set') stored.set(args.key, args.value)
    if (command === 'plugin:store|delete') stored.delete(args.key)
    return 1
  })
  await loadShortcuts()
  expect([actionOf('Alt+C'), actionOf('Ctrl+Shift+C')]).toEqual(['copy', undefined])

  await changeShortcut('goToTab', 'Ctrl+1-9')
  expect([actionOf('Ctrl+4'), actionOf('Alt+4')]).toEqual(['goToTab', undefined])
  expect(stored.get('goToTab')).toBe('Ctrl+1-9')
  expect(calls.at(-1)).toEqual({
    command: 'plugin:event|emit',
    args: { event: 'settings-shortcuts-changed', payload: null },
  })

  await changeShortcut('copy', 'Ctrl+Shift+C')
  expect([actionOf('Ctrl+Shift+C'), stored.has('copy')]).toEqual(['copy', false])
  await changeShortcut('goToTab', 'Alt+1-9')
})
