import { undo } from '@codemirror/commands'
import { expect, test, vi } from 'vitest'

import { fakeShell } from '@/bridge/fake-shell'

import { useSessionStore } from '../session/store'
import type { Tab } from '../session/types'
import { closeFile, getFile, initFileSavedListener, packFile, save, unpackFile } from './store'

test('unsaved text that comes late from another window leaves what was typed here within reach', async () => {
  const tab = { id: 't', metadata: { fileSessionId: 's', remotePath: '/notes' } } as Tab
  useSessionStore.setState({ state: { windows: {}, tabs: { t: tab }, version: 1 } })
  const put = (changed: string) =>
    unpackFile(tab, { text: { content: 'a\n', changed, stamp: null, anchor: 0, head: 0 } }, () => true)
  await put('typed here\n')
  await put('typed there\n')
  const { view } = getFile('t')!.buffer!
  const text = () => view.state.doc.toString()
  expect([text(), getFile('t')!.isDirty]).toEqual(['typed there\n', true])
  undo(view)
  undo(view)
  expect(text()).toBe('typed here\n')
})

test.each([
  ['here', 'The connection to the server was lost', true],
  ['here', 'The host stopped responding', true],
  ['here', 'Permission denied', false],
  ['in another window', 'The connection to the server was lost', true],
])(
  'once somebody has reconnected, a save is made again %s that has failed with "%s": %s',
  async (place, failure, isAgain) => {
    const written: string[] = []
    fakeShell((command, { sessionId, content }) => {
      if (command !== 'sftp_write_file') return []
      if (sessionId === 'lost') throw failure
      written.push(content)
      return null
    })
    const show = (fileSessionId: string) => {
      const tab = { id: 't', metadata: { fileSessionId, remotePath: '/notes' } } as Tab
      useSessionStore.setState({ state: { windows: {}, tabs: { t: tab }, version: 1 } })
      return tab
    }
    initFileSavedListener()
    const text = { content: 'a\n', changed: 'b\n', stamp: null, anchor: 0, head: 0 }
    await unpackFile(show('lost'), { text }, () => true)
    await save('t')
    expect(getFile('t')!.failure?.text).toBe(failure)
    if (place !== 'here') {
      const packed = JSON.parse(JSON.stringify(packFile('t')))
      closeFile('t')
      await unpackFile(show('lost'), packed, () => true)
    }
    getFile('t')!.buffer!.view.dispatch({ changes: { from: 0, insert: 'not saved yet' } })
    show('new')
    await vi.waitFor(() => expect(getFile('t')).toMatchObject({ sessionId: 'new', busy: undefined }))
    expect(written).toEqual(isAgain ? ['b\n'] : [])
    expect(getFile('t')).toMatchObject({ isDirty: true, failure: isAgain ? undefined : { text: failure } })
  },
)

test('a text that comes back by undo before another one is saved may replace only what it came from', async () => {
  const replaced: (string | undefined)[] = []
  fakeShell((command, { sessionId, replaces }) => {
    if (command !== 'sftp_write_file') return []
    if (sessionId === 'lost') throw 'The connection to the server was lost'
    replaced.push(replaces?.digest)
    return { size: 1, digest: 'saved' }
  })
  const show = (fileSessionId: string) => {
    const tab = { id: 't', metadata: { fileSessionId, remotePath: '/notes' } } as Tab
    useSessionStore.setState({ state: { windows: {}, tabs: { t: tab }, version: 1 } })
    return tab
  }
  initFileSavedListener()
  const stamp = { size: 1, digest: 'first' }
  const text = { content: 'a\n', changed: 'mine\n', stamp, anchor: 0, head: 0 }
  await unpackFile(show('lost'), { text }, () => true)
  const buffer = getFile('t')!.buffer!
  buffer.load('theirs\n')
  buffer.stamp = { size: 1, digest: 'theirs' }
  buffer.view.dispatch({ changes: { from: 0, insert: 'more of ' } })
  await save('t')
  undo(buffer.view)
  undo(buffer.view)
  show('new')
  await vi.waitFor(() => expect(getFile('t')).toMatchObject({ sessionId: 'new', busy: undefined }))
  await save('t')
  expect(replaced).toEqual(['theirs', 'first'])
})
