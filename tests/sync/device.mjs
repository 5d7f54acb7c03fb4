// A device without a window: the page's own modules, calling a real back end, with a line of its own to the server.
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, rmSync } from 'node:fs'
import { createRequire } from 'node:module'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { createInterface } from 'node:readline'

import { startRelay } from '../window/stand-in.mjs'

const frontend = join(import.meta.dirname, '../../frontend')
const fromFrontend = name => import(createRequire(`${frontend}/`).resolve(name))

const { client: opaque, ready } = await fromFrontend('@serenity-kit/opaque')
await ready

const [{ output }] = await (
  await fromFrontend('vite')
).build({
  root: frontend,
  configFile: false,
  logLevel: 'error',
  publicDir: false,
  define: { 'process.env.NODE_ENV': '"production"' },
  resolve: {
    alias: [
      { find: /^.*\/opaque$/, replacement: join(import.meta.dirname, 'cheap-opaque.mjs') },
      { find: '@', replacement: `${frontend}/src` },
    ],
  },
  build: {
    write: false,
    minify: false,
    lib: { entry: join(import.meta.dirname, 'page.mjs'), name: 'page', formats: ['iife'] },
  },
})
const globals = [
  'window',
  'navigator',
  'sessionStorage',
  'addEventListener',
  'removeEventListener',
  'setTimeout',
  'console',
]
const loadPage = new Function(...globals, `${output[0].code}; return page`)

/** The browser's, for one page: first come, first served. */
function newLocks() {
  const queues = new Map()
  return {
    async request(name, ...rest) {
      const work = rest.pop()
      const own = { isShared: rest[0]?.mode === 'shared', ...Promise.withResolvers() }
      const before = queues.get(name) ?? []
      queues.set(name, [...before, own])
      await Promise.all(
        before.filter(other => !(other.isShared && own.isShared)).map(({ promise }) => promise),
      )
      try {
        return await work()
      } finally {
        queues.set(
          name,
          queues.get(name).filter(other => other !== own),
        )
        own.resolve()
      }
    },
  }
}

function startBackEnd(folder, args) {
  const child = spawn(`${process.env.BUILD_FOLDER}/tests/sync/back_end`, [folder, ...args], {
    stdio: ['pipe', 'pipe', 'inherit'],
  })
  const waiting = []
  createInterface(child.stdout).on('line', line => {
    if (child.killed) return
    const answer = /^(\d+) (\d) (.*)$/s.exec(line)
    if (!answer) return console.error(line) // its log
    const [, number, isOk, text] = answer
    waiting[number][isOk === '1' ? 'resolve' : 'reject'](JSON.parse(text))
  })
  const ended = once(child, 'exit').then(() => child.killed || process.exit(1))
  return {
    call(name, args) {
      const answer = Promise.withResolvers()
      if (!child.killed) child.stdin.write(`${waiting.push(answer) - 1} ${name} ${JSON.stringify(args)}\n`)
      return answer.promise
    },
    kill: () => (child.kill('SIGKILL'), ended),
  }
}

/** Events stay in the page. The live connection is open and silent: a test says by `hear` what comes over it. */
function newShell(device, backEnd) {
  const handlers = []
  const listeners = []
  let socket
  const emit = ({ event, payload }) =>
    listeners.forEach(
      ({ handler, event: heard }) => heard === event && handlers[handler]?.({ event, payload }),
    )
  device.hear = frame => socket?.({ type: 'message', data: JSON.stringify(frame) })
  const own = {
    'plugin:event|listen': listener => listeners.push(listener),
    'plugin:event|unlisten'() {},
    'plugin:event|emit': emit,
    'plugin:event|emit_to': emit,
    ws_proxy_open({ onMessage }) {
      let index = 0
      socket = message => handlers[onMessage.toJSON().split(':')[1]]({ index: index++, message })
      return 1
    },
    agents_set_team_policy() {}, // no agents run here
    ws_proxy_send: () => device.hear({ type: 'pong' }),
    ws_proxy_close: () => (socket = undefined),
  }
  return {
    label: 'main',
    platform: 'linux',
    register: handler => handlers.push(handler) - 1,
    unregister: number => delete handlers[number],
    async call(name, args = {}) {
      device.calls.push(name)
      await device.beforeCall?.(name, args)
      const answer = await (device.answers[name] ?? own[name] ?? (args => backEnd.call(name, args)))(args)
      device.afterCall?.(name, answer)
      return answer
    },
  }
}

export const password = 'correct horse battery'

/** Its members are the exports of page.mjs, `line` (its relay), `password`, `calls` and `call`. */
export async function newDevice(context, standIn, ...args) {
  const folder = mkdtempSync(join(tmpdir(), 'device-'))
  let backEnd
  const device = {
    line: await startRelay(standIn),
    calls: [],
    /** Functions that answer commands in the back end's place, by the command's name. */
    answers: {},
    password,

    /** With a page that knows nothing, as after a kill. */
    async start() {
      await backEnd?.kill()
      backEnd = startBackEnd(folder, args)
      const shell = newShell(device, backEnd)
      const stored = new Map()
      const sessionStorage = {
        getItem: key => stored.get(key) ?? null,
        setItem: (key, value) => stored.set(key, value),
        removeItem: key => stored.delete(key),
      }
      const window = { __VELITH_SHELL__: shell, opaque }
      const quiet = { ...console, info() {}, warn() {} }
      const inBackground = (...timer) => setTimeout(...timer).unref()
      const page = loadPage(
        window,
        { locks: newLocks() },
        sessionStorage,
        () => {},
        () => {},
        inBackground,
        quiet,
      )
      Object.assign(device, page, { call: shell.call })
      await device.vaults.openDevice()
      await device.settings.loadLocalSettings()
      await device.address.chooseServer({ mode: 'standalone', url: device.line.url })
    },

    async open() {
      await device.guard.runGuard()
      const { stage } = device.useGuard.getState()
      if (stage.name !== 'open') throw Error(`the vault isn't open: ${JSON.stringify(stage)}`)
    },

    async restart() {
      await device.start()
      await device.open()
    },

    async signInAs(email) {
      await device.signIn.signInWithPassword(email, password, { autoUnlock: true })
      await device.open()
      return device
    },

    async signUpAs(email) {
      const { auth, serverKeys, signIn } = device
      await auth.signUp({ email, name: '', password })
      await auth.sendCode(email, 'email-verification')
      const { id } = await auth.verifyEmail(email, (await standIn.codes(email, 'email-verification')).at(-1))
      const flow = await signIn.beginFlow(await auth.deriveExportKeyOpaque(email, password))
      await serverKeys.setUpEncryption(id, flow)
      await signIn.finishSignIn(id, flow, { autoUnlock: true })
      const { blob } = await serverKeys.newRecoveryKey({ id, email }, { setupFlowId: flow })
      await serverKeys.confirmRecoveryKey(id, blob)
      await device.open()
      return Object.assign(device, { userId: id })
    },

    /** Gives the status once the rounds have come to rest. */
    async sync() {
      await device.engine.syncNow()
      return device.status.useSyncStatus.getState()
    },

    notices: () => device.toast.getHistory().map(({ title }) => title),
  }
  context.after(async () => {
    await backEnd.kill()
    rmSync(folder, { recursive: true })
  })
  await device.start()
  return device
}
