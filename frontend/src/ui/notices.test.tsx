import { act, useState } from 'react'
import { createRoot } from 'react-dom/client'
import { afterAll, afterEach, beforeEach, expect, test, vi } from 'vitest'

import { AccountChangedError } from '@/bridge'

import { reportFailure, settingSaveFailed, toast, ToastHost } from './notices'
import { useDialogState } from './use-dialog-state'

vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true)

let root: ReturnType<typeof createRoot>

function render(element: React.ReactNode) {
  root = createRoot(document.body.appendChild(document.createElement('div')))
  act(() => root.render(element))
}

beforeEach(() => {
  document.body.replaceChildren()
  vi.spyOn(console, 'error').mockImplementation(() => {})
})
afterEach(() => {
  act(() => root.unmount()) // first: a notice that is seen off would outlive the test
  toast.dismiss()
})
// The library changes its state 200 ms after a notice has gone, and would fail once the page of the tests is gone too.
afterAll(() => new Promise(resolve => setTimeout(resolve, 300)))

const shown = () => [...document.querySelectorAll('[data-sonner-toast]')].map(notice => notice.textContent)

test('failures show as notices, a repeated one once, and a changed account never', async () => {
  render(<ToastHost />)
  await act(async () => {
    settingSaveFailed('disk full')
    settingSaveFailed(new Error('disk gone'))
    reportFailure('Could not open the folder')(new AccountChangedError('listing'))
  })
  await vi.waitFor(() =>
    expect(shown()).toEqual(['Could not save the settingIt applies until you quit velith. disk gone']),
  )
})

test('a notice that appears under a clicking pointer takes no press until the pointer has come to it', async () => {
  render(<ToastHost />)
  const at = (clientX: number) => ({ clientX, clientY: 20, bubbles: true, detail: 1 })
  dispatchEvent(new MouseEvent('pointermove', at(20)))
  const undo = vi.fn()
  await act(async () => toast('Moved', { action: { label: 'Undo', onClick: undo } }))
  await vi.waitFor(() => expect(shown()).toEqual(['MovedUndo']))
  const button = document.querySelector('[data-sonner-toast] [data-button]')!
  const press = (place: number) =>
    act(() => ['mousedown', 'click'].forEach(type => button.dispatchEvent(new MouseEvent(type, at(place)))))
  press(21)
  expect(undo).not.toHaveBeenCalled()
  press(60)
  expect(undo).toHaveBeenCalledTimes(1)
})

test('a notice gives the keyboard back when it goes, and the last one leaves it where it is by then', async () => {
  render(
    <>
      <input id="first" />
      <input id="second" />
      <ToastHost />
    </>,
  )
  const focus = (selector: string) => act(() => document.querySelector<HTMLElement>(selector)!.focus())
  focus('#first')
  const options = { action: { label: 'Undo', onClick: () => {} } }
  await act(async () => void (toast('Moved', options), toast('Renamed', options)))
  await vi.waitFor(() => expect(shown()).toHaveLength(2))
  const button = '[data-sonner-toast] [data-button]'
  focus(button)
  await act(async () => document.querySelector<HTMLElement>(button)!.click())
  await vi.waitFor(() => expect(shown()).toHaveLength(1))
  expect(document.activeElement?.id).toBe('first')
  focus('#second')
  await act(async () => void toast.dismiss())
  await vi.waitFor(() => expect(shown()).toEqual([]))
  expect(document.activeElement?.id).toBe('second')
})

test('a dialog submits once, keeps the fault, and ignores what comes after it was closed', async () => {
  let dialog!: ReturnType<typeof useDialogState<string>>
  render(<Dialog />)
  function Dialog() {
    dialog = useDialogState<string>()
    return null
  }
  const shown = () => [dialog.isOpen, dialog.data, dialog.saving, dialog.error]

  const refused = vi.fn(() => Promise.reject('no room'))
  await act(() => dialog.handleSubmit(refused))
  expect(refused).not.toHaveBeenCalled()

  act(() => dialog.open('a'))
  await act(async () => {
    void dialog.handleSubmit(refused)
    await dialog.handleSubmit(refused)
  })
  expect(refused).toHaveBeenCalledTimes(1)
  expect(shown()).toEqual([true, 'a', false, 'no room'])

  let fail!: (failure: unknown) => void
  await act(async () => void dialog.handleSubmit(() => new Promise((_, reject) => (fail = reject))))
  expect(shown()).toEqual([true, 'a', true, ''])
  act(() => dialog.onOpenChange(false))
  act(() => dialog.open('b'))
  await act(async () => fail('late'))
  expect(shown()).toEqual([true, 'b', false, ''])

  await act(() => dialog.handleSubmit(async () => {}))
  expect(dialog.isOpen).toBe(false)
})

test('a form that ends after it was closed leaves the next one open, and tells its failure', async () => {
  let open!: (name: string) => void
  let submit!: ReturnType<typeof useDialogState>['handleSubmit']
  render(<Page />)
  function Page() {
    const [name, setName] = useState('first')
    open = setName
    return (
      <>
        <ToastHost />
        {name && <Form key={name} name={name} onClose={() => setName('')} />}
      </>
    )
  }
  function Form({ name, onClose }: { name: string; onClose: () => void }) {
    submit = useDialogState({ isOpen: true, onDone: onClose }).handleSubmit
    return <form>{name}</form>
  }
  const form = () => document.querySelector('form')?.textContent

  let end!: () => void
  act(() => void submit(() => new Promise<void>(resolve => (end = resolve))))
  act(() => open(''))
  act(() => open('second'))
  await act(async () => end())
  expect(form()).toBe('second')
  await act(() => submit(async () => {}))
  expect(form()).toBeUndefined()

  let fail!: (failure: unknown) => void
  act(() => open('third'))
  act(() => void submit(() => new Promise((_, reject) => (fail = reject))))
  act(() => open(''))
  await act(async () => fail('no room'))
  await vi.waitFor(() => expect(shown()).toEqual(['Could not finish what you startedno room']))
})
