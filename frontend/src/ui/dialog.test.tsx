import { Tooltip } from 'radix-ui'
import { act, useState } from 'react'
import { createRoot } from 'react-dom/client'
import { expect, test, vi } from 'vitest'

import { Dialog } from './dialog'
import { PasswordInput, TextInput } from './field'

vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true)

let refuse: (error: string) => void

function Form() {
  const [error, setError] = useState('')
  refuse = setError
  return (
    <Tooltip.Provider>
      <Dialog
        {...{ open: true, title: 'Import', error }}
        onOpenChange={() => {}}
        onSubmit={() => setError('')}
        buttons={<button type="submit" aria-label="Send" />}
      >
        <TextInput aria-label="Name" />
        <PasswordInput aria-label="First" />
        <PasswordInput aria-label="Second" />
      </Dialog>
    </Tooltip.Provider>
  )
}

test('a refused password is selected, so that the right one takes its place, but not while somebody types elsewhere', async () => {
  const root = createRoot(document.body.appendChild(document.createElement('div')))
  await act(async () => root.render(<Form />))
  const focus = (name: string) => document.querySelector<HTMLElement>(`[aria-label=${name}]`)!.focus()
  for (const [from, meanwhile, selected] of [
    ['First', 'First', 'First'],
    ['Send', 'Send', 'Second'],
    ['First', 'Name', 'Name'],
  ] as const) {
    focus(from)
    await act(async () => document.querySelector('form')!.requestSubmit())
    focus(meanwhile)
    await act(async () => refuse('Wrong password'))
    expect(document.activeElement!.getAttribute('aria-label')).toBe(selected)
  }
})
