// A line to a server that a test can watch, cut, and lead to another server behind the same address.
import { once } from 'node:events'
import { connect, createServer } from 'node:net'

export async function startLine(server) {
  const sockets = new Set()
  const line = {
    ...server,
    /** How many it has been asked for. */
    connections: 0,
    /** Nothing: whoever connects hears no word. */
    target: server,
    cut: () => sockets.forEach(socket => socket.resetAndDestroy()),
  }
  const listener = createServer(near => {
    ++line.connections
    sockets.add(near.unref())
    const far = line.target && connect(line.target.port, '127.0.0.1').unref()
    near.on('error', () => {})
    near.on('close', () => {
      sockets.delete(near)
      far?.destroy()
    })
    far?.on('error', () => near.destroy())
    if (far) near.pipe(far).pipe(near)
    else near.resume()
  })
  await once(listener.listen(0, '127.0.0.1').unref(), 'listening')
  return Object.assign(line, { port: listener.address().port, open: () => sockets.size })
}
