import { act, createElement } from 'react'
import { createRoot } from 'react-dom/client'
import { expect, test, vi } from 'vitest'

import { fakeShell } from '@/bridge/fake-shell'

import { localFileId, useFileEditorStore } from '@/features/editor/store'
import { useSessionStore } from '@/features/session/store'

import { useClosingQuestion } from './open-work'

const state = (windows: object, tabs: object) => ({ windows, tabs, version: 1 }) as never

vi.mock('@/features/windows/close-others', () => ({
  closeOtherWindows: async () =>
    useSessionStore.setState({ state: state({ main: { id: null, tabIds: [] } }, {}) }),
}))
vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true)

/** Locks the vault beside another window, which holds this tab. */
async function lockBeside(tab: object, jobs: object[] = [], running = {}) {
  const open = state(
    { other: { id: 'other', tabIds: ['t'] } },
    { t: { id: 't', panes: null, metadata: {}, ...tab } },
  )
  const answers = {
    session_get_state: open,
    sftp_list_jobs: jobs,
    update_get_runtime_activity_snapshot: running,
  }
  fakeShell(command => answers[command as keyof typeof answers] ?? null)
  await useSessionStore.getState().initialize()
  useSessionStore.setState({ state: open })
  let question: ReturnType<typeof useClosingQuestion>
  const Page = () => ((question = useClosingQuestion()), null)
  act(() => createRoot(document.createElement('div')).render(createElement(Page)))
  const run = vi.fn()
  const locking = { action: 'Lock', question: 'Lock the vault?', doing: 'Locking', failed: 'Could not lock' }
  await act(() => question.ask({ ...locking, run }))
  return { run, asked: question!.dialog?.props.description }
}

test('whoever closes the vault gets the tabs that were open, also those of other windows', async () => {
  const { run } = await lockBeside({ type: 'ssh', status: 'disconnected' })
  expect(run).toHaveBeenCalledOnce()
  expect(run.mock.calls[0]![0]).toMatchObject([{ panes: [{ id: 't' }] }])
})

test('a transfer of another window, a file of this computer and the work of agents are named before the vault closes', async () => {
  const file = { path: '/home/anna/notes', stamp: null, isDirty: true }
  useFileEditorStore.setState({ files: { [localFileId]: file } })
  const jobs = ['running', 'completed'].map(status => ({ jobId: status, status, localPath: '/a' }))
  const running = { activeAgentActions: 1 }
  const { run, asked } = await lockBeside({ type: 'sftp', sftpSessionId: 's' }, jobs, running)
  expect(run).not.toHaveBeenCalled()
  expect(asked).toBe(
    '1 unfinished transfer will be cancelled. The unsaved changes in notes will be lost. 1 action of AI agents will end.',
  )
})
