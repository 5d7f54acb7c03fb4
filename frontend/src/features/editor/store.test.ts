import { undo } from '@codemirror/commands'
import { expect, test } from 'vitest'

import { useSessionStore } from '../session/store'
import type { Tab } from '../session/types'
import { getFile, unpackFile } from './store'

test('unsaved text that comes late from another window leaves what was typed here within reach', async () => {
  const tab = { id: 't', metadata: { fileSessionId: 's', remotePath: '/notes' } } as Tab
  useSessionStore.setState({ state: { windows: {}, tabs: { t: tab }, version: 1 } })
  const put = (changed: string) =>
    unpackFile(tab, { text: { content: 'a\n', changed, anchor: 0, head: 0 }, stamp: null }, () => true)
  await put('typed here\n')
  await put('typed there\n')
  const { view } = getFile('t')!.buffer!
  const text = () => view.state.doc.toString()
  expect([text(), getFile('t')!.isDirty]).toEqual(['typed there\n', true])
  undo(view)
  undo(view)
  expect(text()).toBe('typed here\n')
})
