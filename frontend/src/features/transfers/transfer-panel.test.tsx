// When the panel leaves by itself. What it shows of real transfers is tried with a real server.
import { act } from 'react'
import { createRoot } from 'react-dom/client'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'

import { fakeShell } from '@/bridge/fake-shell'
import { TooltipProvider } from '@/ui/tooltip'

import { announceNow, ledger } from './ledger'
import { TransferPanel } from './transfer-panel'
import type { Status } from './types'

vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true)

let root: ReturnType<typeof createRoot>
const show = (coversWork: boolean) =>
  act(() =>
    root.render(
      <TooltipProvider>
        <TransferPanel coversWork={coversWork} />
      </TooltipProvider>,
    ),
  )
const pass = (seconds: number) => act(() => vi.advanceTimersByTimeAsync(seconds * 1000))
const panel = () => document.querySelector<HTMLElement>('[aria-label=Transfers]')
const press = (target: Element) =>
  act(() => void target.dispatchEvent(new PointerEvent('pointerdown', { bubbles: true })))
const pressButton = (label: string) => {
  const button = panel()!.querySelector<HTMLElement>(`[aria-label="${label}"]`)!
  press(button)
  act(() => button.click())
}

async function jobIs(status: Status) {
  const paths = { localPath: '/home/a', remotePath: '/srv/a' }
  const job = { jobId: 'j', sessionId: 's', direction: 'upload', totalBytes: 9, transferredBytes: 9 } as const
  ledger.jobs.set('j', { ...job, ...paths, drop: 1, changedHere: 1, status })
  await act(async () => announceNow())
}

beforeEach(() => {
  fakeShell(() => null)
  vi.useFakeTimers()
  vi.stubGlobal('matchMedia', () => ({ matches: false, addEventListener() {}, removeEventListener() {} }))
  root = createRoot(document.body.appendChild(document.createElement('div')))
})
afterEach(() => {
  act(() => root.unmount())
  ledger.jobs.clear()
  vi.useRealTimers()
})

test.each([
  ['completed', false],
  ['failed', true],
  ['cancelled', true],
  ['conflict', true],
  ['paused', true],
  ['running', true],
] as const)('over a terminal a transfer that is %s stays: %s', async (status, stays) => {
  await show(true)
  await jobIs('running')
  await jobIs(status)
  expect(panel()).not.toBeNull()
  await pass(60)
  expect(panel() !== null).toBe(stays)
  await show(false)
  expect(panel()).not.toBeNull()
})

test('it is not taken from whoever uses or reads it', async () => {
  await show(false)
  await jobIs('running')
  await show(true)
  await jobIs('completed')
  pressButton('Show transfers')
  await pass(60)
  expect(panel()).not.toBeNull()

  panel()!.querySelector<HTMLElement>('[role=tree]')!.focus()
  press(document.body)
  await pass(60)
  expect(panel()).not.toBeNull()

  act(() => (document.activeElement as HTMLElement).blur())
  await pass(60)
  expect(panel()).toBeNull()
})
