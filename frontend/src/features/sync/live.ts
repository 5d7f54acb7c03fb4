// The live connection to the server. It carries no records: it only says when to ask for them.
import { callCommand, CommandChannel, type Commands } from '@/bridge'

import { getDataUrl } from '../server/address'
import { hasTooManyValues } from '../server/request'
import { pauseAfter } from './pauses'
import { checkSession } from './wire'

export interface Frame {
  type: string
  cursor?: number
}

const pingEvery = 30_000
const longestSilence = 10_000
const sessionEnded = 4001

/**
 * The back end keeps a socket open when its page is loaded again, so the new page needs the socket's id to close it.
 */
const idKey = 'velith.liveConnection'

const handlers = new Map<string, Set<(frame: Frame) => void>>()

const betweenAlike = 500
/** The types of frames that were heard a moment ago, each with the newest frame that has come since. */
const heldBack = new Map<string, Frame | undefined>()

/** Tells the handlers of a frame. It only says when to ask, so of many in quick succession the newest is enough. */
function hear(frame: Frame) {
  const { type } = frame
  if (heldBack.has(type)) return void heldBack.set(type, frame)
  if (!handlers.has(type)) return
  for (const handler of handlers.get(type)!) handler(frame)
  heldBack.set(type, undefined)
  setTimeout(() => {
    const newest = heldBack.get(type)
    heldBack.delete(type)
    if (newest) hear(newest)
  }, betweenAlike)
}

let connection: { end(): void; hurry(): void } | undefined

function closeSocket() {
  const id = sessionStorage.getItem(idKey)
  sessionStorage.removeItem(idKey)
  if (id) callCommand('ws_proxy_close', { id: Number(id) }).catch(() => {})
}

/** A server can send a hundred frames a second, and with thousands of values in each the window would hardly move. */
const mostInFrame = 100

function readFrame(text: string): Frame | undefined {
  if (hasTooManyValues(text, mostInFrame)) return undefined
  try {
    return JSON.parse(text) ?? undefined
  } catch {
    console.warn('[Live] A frame is not JSON')
  }
}

/** One try to connect. `onEnd` is called once, unless the connection is ended by the function that this gives. */
function open(userId: string, onFrame: (frame: Frame) => void, onEnd: (code?: number) => void) {
  let isOver = false
  let id: number | undefined
  let timer: ReturnType<typeof setTimeout> | undefined
  const after = (time: number, run: () => void) => {
    clearTimeout(timer)
    timer = setTimeout(run, time)
  }
  const end = () => {
    isOver = true
    clearTimeout(timer)
    closeSocket()
  }
  const fail = (code?: number) => {
    if (isOver) return
    end()
    onEnd(code)
  }
  const ping = () => {
    after(longestSilence, fail)
    if (id !== undefined) callCommand('ws_proxy_send', { id, data: '{"type":"ping"}' }).catch(() => fail())
  }
  const onMessage: Commands['ws_proxy_open']['args']['onMessage'] = new CommandChannel(event => {
    if (isOver) return
    if (event.type === 'open') return after(longestSilence, fail)
    if (event.type !== 'message') return fail(event.type === 'closed' ? event.code : undefined)
    after(pingEvery, ping)
    const frame = readFrame(event.data)
    if (frame) onFrame(frame)
  })
  const url = `${getDataUrl().replace(/^http/, 'ws')}/ws`
  callCommand('ws_proxy_open', { url, userId, onMessage }).then(
    opened => {
      id = opened
      if (isOver) callCommand('ws_proxy_close', { id }).catch(() => {})
      else sessionStorage.setItem(idKey, String(id))
    },
    () => fail(),
  )
  return end
}

export const websocketManager = {
  /** Tries again for as long as it takes. `onFailure` hears of each try that failed or ended. */
  connect(userId: string, onFailure: () => void) {
    websocketManager.disconnect()
    let failures = 0
    let waiting: ReturnType<typeof setTimeout> | undefined
    let endTry: () => void
    const attempt = () => {
      waiting = undefined
      endTry = open(
        userId,
        frame => {
          failures = 0
          hear(frame)
        },
        code => {
          waiting = setTimeout(attempt, pauseAfter(++failures))
          if (code === sessionEnded) void checkSession(userId)
          onFailure()
        },
      )
    }
    attempt()
    connection = {
      end() {
        clearTimeout(waiting)
        endTry()
      },
      hurry() {
        if (waiting === undefined) return
        clearTimeout(waiting)
        attempt()
      },
    }
  },

  /** For when the server is known to be back: the pause before the next try ends. */
  hurry: () => connection?.hurry(),

  disconnect() {
    connection?.end()
    connection = undefined
    closeSocket()
  },

  /** Gives the function that ends the subscription. */
  onEvent(type: string, handler: (frame: Frame) => void) {
    handlers.set(type, (handlers.get(type) ?? new Set()).add(handler))
    return () => void handlers.get(type)?.delete(handler)
  },
}
