import { once } from 'node:events'
import { createServer } from 'node:http'
import { parseArgs } from 'node:util'

import { ready } from '@serenity-kit/opaque'

import { startLog } from './log/log.mjs'
import { answer } from './router.mjs'
import { acceptSockets } from './sockets.mjs'
import { load, save } from './state.mjs'

const { values: options } = parseArgs({
  options: { port: { type: 'string' }, state: { type: 'string' }, log: { type: 'boolean' } },
})

await ready
load(options.state)
if (options.log) startLog()
save()

// A connection that is closed just as a client reuses it would look like a fault of the line.
const server = createServer({ keepAliveTimeout: 0, noDelay: true }, answer)
acceptSockets(server)
await once(server.listen(Number(options.port ?? 0), '127.0.0.1'), 'listening')
process.on('SIGTERM', () => process.exit(0))
console.log(`http://127.0.0.1:${server.address().port}`)
