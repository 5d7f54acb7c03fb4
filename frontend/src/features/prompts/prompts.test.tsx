import { act } from 'react'
import { createRoot } from 'react-dom/client'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'

import { fakeShell } from '@/bridge/fake-shell'
import { TooltipProvider } from '@/ui/tooltip'

import { Prompts } from './prompts'
import { ask, dropPromptsOf, usePrompts } from './store'

vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true)
beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

const keyOf = (connectionId: string) => {
  const about = { hostId: 'h', hostName: connectionId, hostname: connectionId, port: 22, keyType: 'ed25519' }
  const key = { connectionId, kind: 'firstUse', fingerprint: 'SHA256:x', ...about }
  void ask(connectionId, { about: 'hostKey', key } as Parameters<typeof ask>[1])
}
const open = () => usePrompts.getState().prompts.map(({ connectionId }) => connectionId)
const pass = (time: number) => act(() => void vi.advanceTimersByTime(time))
const press = (key: string) =>
  act(() => {
    document.activeElement!.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true }))
  })
/** By the keyboard: a press of the pointer would have a number of clicks. */
const accept = (name = 'Trust and connect') =>
  act(() => [...document.querySelectorAll('button')].find(one => one.textContent === name)!.click())

/** Shows the questions in that element, and gives a function that takes them away. */
function draw(element: Element) {
  const root = createRoot(element)
  act(() =>
    root.render(
      <TooltipProvider>
        <Prompts />
      </TooltipProvider>,
    ),
  )
  return () => act(() => root.unmount())
}

test('a press that was meant for a question which has left answers no other', () => {
  fakeShell(() => null)
  for (const id of ['gate', 'db', 'web']) keyOf(id)
  const close = draw(document.body.appendChild(document.createElement('div')))
  pass(1100)
  act(() => dropPromptsOf('gate')) // as when it was answered in another window
  pass(1500)
  accept()
  expect(open()).toEqual(['db', 'web'])
  pass(1100)
  accept()
  expect(open()).toEqual(['web'])
  pass(1100)
  accept()
  expect(open()).toEqual([])
  close()
})

test('a question takes neither the keys of somebody who types with short pauses, nor an answer from them', () => {
  fakeShell(() => null)
  document.body.innerHTML = '<textarea></textarea><div></div>'
  const terminal = document.querySelector('textarea')!
  terminal.focus()
  keyOf('web')
  const close = draw(document.querySelector('div')!)
  for (const key of ['l', 's', 'Tab', 'Enter', 'l']) {
    press(key)
    pass(1500)
    expect(document.activeElement).toBe(terminal)
  }
  pass(600)
  expect(document.activeElement!.textContent).toBe('Cancel')
  // Now the focus is in the question, but somebody types on without having seen it.
  press('s')
  pass(1500)
  accept()
  expect(open()).toEqual(['web'])
  pass(600)
  accept()
  expect(open()).toEqual([])
  close()
})

test('whoever clicks into the field of a question can answer it at once', () => {
  fakeShell(() => null)
  document.body.innerHTML = '<textarea></textarea><div></div>'
  document.querySelector('textarea')!.focus()
  void ask('web', { about: 'pin', hostName: 'web', pin: { deviceName: 'Blue key', retries: null } })
  const close = draw(document.querySelector('div')!)
  pass(1500)
  press('l')
  pass(1500)
  const field = document.querySelector('input')!
  act(() => field.focus())
  act(() => {
    Reflect.set(HTMLInputElement.prototype, 'value', '1234', field) // React doesn't hear of it otherwise
    field.dispatchEvent(new Event('input', { bubbles: true }))
  })
  press('4')
  accept('Sign in')
  expect(open()).toEqual([])
  close()
})
