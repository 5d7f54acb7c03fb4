// The stand-in server of tests/server, and a relay in front of it in which a test makes the faults.
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { writeFileSync } from 'node:fs'
import { createServer, request as send } from 'node:http'
import { createServer as createSecureServer } from 'node:https'
import { connect } from 'node:net'
import { join } from 'node:path'
import { createInterface } from 'node:readline'

/** Takes the arguments of tests/server/run. */
export async function startStandIn(...args) {
  const child = spawn(join(import.meta.dirname, '../server/run'), args, {
    stdio: ['ignore', 'pipe', 'inherit'],
  })
  const ended = once(child, 'exit')
  const [url] = await Promise.race([once(createInterface(child.stdout), 'line'), ended])
  if (typeof url !== 'string') throw Error("the stand-in didn't start")
  child.stdout.destroy()
  child.unref()
  process.on('exit', () => child.kill())

  const test = async (path, body) => {
    const answer = await fetch(`${url}/test/${path}`, body && { method: 'POST', body: JSON.stringify(body) })
    if (!answer.ok) throw Error(await answer.text())
    return answer.json()
  }
  return {
    url,
    port: Number(new URL(url).port),
    /** A route under /test: a POST when it has a body. */
    test,
    /** The codes of that type that were mailed to an address, oldest first. */
    codes: async (email, type) =>
      (await test(`mail?to=${encodeURIComponent(email)}`))
        .filter(mail => mail.type === type)
        .map(({ code }) => code),
    stop() {
      child.ref()
      child.kill()
      return ended
    },
  }
}

/** Lets a program trust that log. Takes what a stand-in says under /test/trust. */
export function trustArgument(trust) {
  const file = `${process.env.HOME}/trust.json`
  writeFileSync(file, JSON.stringify(trust))
  return `--log-trust=${file}`
}

/**
 * `fault` is asked for each request, and may take its time. It answers nothing, "cut" (the server never hears of
 * it), "silence", "lose-answer", or `{status, body}` to answer in the server's place. `afterServer` is awaited
 * between the server's answer and passing it on. With a `{key, cert}` it speaks TLS.
 */
export async function startRelay(standIn, identity) {
  const connections = new Set()
  const relay = {
    /** Each as {method, path, headers, body}, and with its `status` and `answer` once the server has answered. */
    requests: [],
    /** How many it has accepted. */
    connections: 0,
    /** While it is, no connection comes about. */
    isDown: false,
    /** Otherwise each request has a connection of its own, so that a fault hits only that one. */
    keepsConnections: false,
    fault: () => {},
    afterServer: () => {},
    cut: () => connections.forEach(connection => connection.destroy()),
  }

  async function pass(incoming, response) {
    const { method, url: path, headers } = incoming
    const request = { method, path, headers, body: Buffer.concat(await incoming.toArray()).toString() }
    relay.requests.push(request)
    const fault = await relay.fault(request)
    if (fault === 'silence') return
    if (fault === 'cut') return response.destroy()
    if (fault?.status) return response.writeHead(fault.status).end(fault.body)
    const [answer] = await once(
      send(standIn.url + path, { method, headers, agent: false }).end(request.body),
      'response',
    )
    Object.assign(request, {
      status: answer.statusCode,
      answer: Buffer.concat(await answer.toArray()).toString(),
    })
    await relay.afterServer(request)
    if (relay.keepsConnections) delete answer.headers.connection
    if (fault === 'lose-answer') response.destroy()
    else response.writeHead(answer.statusCode, answer.headers).end(request.answer)
  }

  const create = identity ? createSecureServer : createServer
  const server = create({ keepAliveTimeout: 0, noDelay: true, ...identity }, (incoming, response) =>
    pass(incoming, response).catch(() => response.destroy()),
  )
  server.on('connection', connection => {
    if (relay.isDown) return connection.destroy()
    ++relay.connections
    connections.add(connection.unref().on('close', () => connections.delete(connection)))
  })
  server.on('upgrade', ({ url, headers }, near, rest) => {
    const far = connect(standIn.port, '127.0.0.1').unref()
    const lines = Object.entries(headers).map(([name, value]) => `${name}: ${value}\r\n`)
    far.write(`GET ${url} HTTP/1.1\r\n${lines.join('')}\r\n`)
    far.write(rest)
    near.pipe(far).pipe(near)
    for (const [one, other] of [
      [near, far],
      [far, near],
    ])
      one.on('error', () => {}).on('close', () => other.destroy())
  })
  await once(server.listen(0, '127.0.0.1').unref(), 'listening')
  const scheme = identity ? 'https' : 'http'
  return Object.assign(relay, { url: `${scheme}://127.0.0.1:${server.address().port}` })
}
