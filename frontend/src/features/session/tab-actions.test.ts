import { expect, test } from 'vitest'

import { disconnect, setTabContents } from './tab-actions'
import type { Tab } from './types'

test('a session is ended once, by its file tab sooner than by an editor, and every attempt is given up', () => {
  const ended: string[] = []
  setTabContents({ disconnect: ({ id }: Tab) => ended.push(id) } as never)
  const pane = (id: string, type: string, session: object, status = 'connected') =>
    ({ id, type, status, sshSessionId: null, sftpSessionId: null, metadata: {}, ...session }) as Tab
  disconnect([
    pane('editor', 'file-editor', { metadata: { fileSessionId: 'f' } }),
    pane('lone editor', 'file-editor', { metadata: { fileSessionId: 'g' } }),
    pane('terminal', 'ssh', { sshSessionId: 's' }),
    pane('its twin', 'ssh', { sshSessionId: 's' }),
    pane('files', 'sftp', { sftpSessionId: 'f' }),
    pane('reconnecting', 'sftp', { sftpSessionId: 'f' }, 'connecting'),
  ])
  expect(ended).toEqual(['terminal', 'files', 'reconnecting', 'lone editor'])
})
