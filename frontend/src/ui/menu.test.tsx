import { act, useState } from 'react'
import { createRoot } from 'react-dom/client'
import { expect, test, vi } from 'vitest'

import { ConfirmDialog } from './confirm-dialog'
import { Menu } from './menu'
import { TooltipProvider } from './tooltip'

vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true)
vi.stubGlobal(
  'ResizeObserver',
  class {
    observe() {}
    unobserve() {}
    disconnect() {}
  },
)

let ask = () => {}

function Page() {
  const [isAsking, setAsking] = useState(false)
  ask = () => setAsking(true)
  return (
    <TooltipProvider>
      <Menu trigger={<button>Account</button>} entries={[{ label: 'Lock' }]} />
      {isAsking && (
        <ConfirmDialog
          title="Lock the vault?"
          description="A transfer ends."
          action="Lock"
          onConfirm={async () => {}}
          onClose={() => {}}
        />
      )}
    </TooltipProvider>
  )
}

test('a question that opens just after a menu has closed keeps the keyboard', async () => {
  act(() => createRoot(document.body.appendChild(document.createElement('div'))).render(<Page />))
  const enter = (selector: string) =>
    act(() => {
      const key = new KeyboardEvent('keydown', { key: 'Enter', bubbles: true })
      document.querySelector(selector)!.dispatchEvent(key)
    })
  enter('button')
  enter('[role=menuitem]')
  expect(document.querySelector('[role=menu]')).toBeNull()
  act(() => ask())
  await act(() => new Promise(resolve => setTimeout(resolve, 10)))
  expect(document.activeElement?.textContent).toBe('Cancel')
})
