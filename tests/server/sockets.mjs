// The live connections. They carry no records: they only say when to ask.
import { WebSocketServer } from 'ws'

import { sessionOf } from './sessions.mjs'
import { state } from './state.mjs'

const sessions = new Map()
let waiting = []

export const tell = (account, frame) => waiting.push([account.id, JSON.stringify(frame)])

/** Moves the cursors of these accounts to a stamp above the last of each. */
export function stamp(accounts) {
  const cursor = Math.max(Date.now(), ...accounts.map(account => account.cursor + 1))
  for (const account of accounts) {
    account.cursor = cursor
    tell(account, { type: 'changed', cursor })
  }
  return cursor
}

/** Once the state is saved. */
export function deliver() {
  for (const [socket, { token, userId }] of sessions) {
    if (!sessionOf(token)) socket.close(4001, 'The session has ended')
    else for (const [to, frame] of waiting) if (to === userId) socket.send(frame)
  }
  waiting = []
}

function hear(socket, text) {
  let frame
  try {
    frame = JSON.parse(text)
  } catch {}
  if (sessions.has(socket)) return frame?.type === 'ping' && socket.send('{"type":"pong"}')
  const session = frame?.type === 'auth' && sessionOf(frame.token)
  if (!session) return socket.close(4001, 'Not signed in')
  sessions.set(socket, session)
  socket.send(JSON.stringify({ type: 'ready', cursor: state.accounts[session.userId].cursor }))
}

export function acceptSockets(server) {
  new WebSocketServer({ server, path: '/ws' }).on('connection', socket => {
    socket.on('message', text => hear(socket, text))
    socket.on('close', () => sessions.delete(socket))
    socket.on('error', () => socket.terminate())
  })
}
