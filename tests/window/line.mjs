// A line to a server that a test can watch, hold, slow down, cut, and lead to another server behind the same address.
import { once } from 'node:events'
import { connect, createServer } from 'node:net'
import { Transform } from 'node:stream'

export async function startLine(server) {
  /** What has connected, and where each leads. */
  const sockets = new Map()
  let gate = Promise.withResolvers()
  gate.resolve()
  const line = {
    ...server,
    target: server,
    /** How many it has been asked for, and how many of them still stand. */
    connections: 0,
    open: () => sockets.size,
    /** Whoever connects hears no word until the release. */
    hold: () => (gate = Promise.withResolvers()),
    release: () => gate.resolve(),
    /** Bytes a second to the server and from it. */
    rate: { up: Infinity, down: Infinity },
    /** Whoever is connected hears nothing more, not even the end. */
    mute: () => sockets.forEach(far => far.unpipe()),
    cut: () => sockets.forEach((_, near) => near.resetAndDestroy()),
  }
  const listener = createServer({ noDelay: true }, near => {
    ++line.connections
    const far = connect({ port: line.target.port, host: '127.0.0.1', noDelay: true }).unref()
    sockets.set(near.unref(), far)
    near.pipe(paced(() => line.rate.up)).pipe(far)
    void gate.promise.then(() => far.pipe(paced(() => line.rate.down)).pipe(near))
    far.on('error', () => near.destroy())
    near.on('error', () => {})
    near.on('end', () => near.end())
    near.on('close', () => {
      sockets.delete(near)
      far.destroy()
    })
  })
  await once(listener.listen(0, '127.0.0.1').unref(), 'listening')
  line.port = listener.address().port
  return line
}

const paced = rate =>
  new Transform({
    transform(bytes, _, pass) {
      if (rate() === Infinity) pass(null, bytes)
      else setTimeout(pass, (1000 * bytes.length) / rate(), null, bytes).unref()
    },
  })
