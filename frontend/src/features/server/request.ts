// The page's one way to a server. The back end sends the request and adds the session token, which the page never sees.
import { callCommand, errorText } from '@/bridge'
import { whyUnanswered } from '@/bridge/failure-texts'

import { currentServer, type Server } from './address'
import { isLocalLoaded, useServerStore } from './store'

export interface RequestOptions {
  /** POST when there is a body, else GET. */
  method?: 'GET' | 'HEAD' | 'POST' | 'PUT' | 'DELETE'
  /** Sent as JSON. */
  body?: unknown
  /** Whose session it carries: that of the open account unless given, and none with null. */
  userId?: string | null
  /** In milliseconds. */
  timeout?: number
  /** For the two sign-in routes whose answer has the session token in its body. */
  persistBodyToken?: boolean
  /** The back end keeps the records of the answer for `sync_merge`, and gives what the page has to know of them. */
  isPull?: boolean
  /** A server to ask in place of the chosen one. The back end lets only a health probe through to it. */
  server?: Server
}

export interface Answer {
  status: number
  ok: boolean
  /** Undefined when it is no JSON. */
  body: any
}

/** No answer came. */
export class UnreachableError extends Error {
  constructor(
    readonly reason: string,
    readonly timedOut = false,
  ) {
    super(`The server could not be reached: ${reason}`)
  }
}

/** For a request that may have been carried out although no answer came: the text says what to do then. */
export const orUnanswered = (text: string) => (failure: unknown) => {
  throw failure instanceof UnreachableError ? new Error(`The server did not answer, and ${text}`) : failure
}

/** An answer that says no, in the server's own words where it has any. */
export class ServerError extends Error {
  readonly status: number
  readonly code?: string

  constructor(path: string, { status, ok, body }: Answer) {
    const ownWords = ok
      ? `The server's answer to ${path} can't be read.`
      : `The server refused ${path} (${status}).`
    super(typeof body?.error === 'string' && body.error ? body.error : ownWords)
    this.status = status
    this.code = body?.code
  }
}

export class WrongPasswordError extends Error {
  constructor() {
    super('Incorrect email or password.')
  }
}

export const hasCode = (failure: unknown, code: string) =>
  failure instanceof ServerError && failure.code === code

let localSections = 0

/** While this runs a local account may speak to a server: it is moving there. */
export async function withServerAccess<T>(work: () => Promise<T>): Promise<T> {
  ++localSections
  try {
    return await work()
  } finally {
    --localSections
  }
}

/** Gives the answer whatever its status. `path` begins with "/api". */
export async function request(path: string, options: RequestOptions = {}): Promise<Answer> {
  const { body, timeout = 30_000, persistBodyToken, isPull, server = currentServer() } = options
  const { method = body === undefined ? 'GET' : 'POST', userId = useServerStore.getState().userId } = options
  if (isLocalLoaded() && localSections === 0)
    throw new Error('This account has no server; it works only on this device')
  if (!server) throw new UnreachableError('no server is chosen')

  const { epoch } = useServerStore.getState()
  const url = server.url + path
  // The back end gives up a little later, so that it is this page that says why.
  const latest = timeout + 1000
  const sending = isPull
    ? callCommand('sync_pull', { url, userId: userId!, timeout: latest })
    : callCommand(server.mode === 'cloud' ? 'cloud_fetch' : 'selfhosted_fetch', {
        url,
        method,
        headers: body === undefined ? {} : { 'content-type': 'application/json' },
        body: JSON.stringify(body),
        userId,
        persistBodyToken,
        timeout: latest,
      })
  const sent = sending.catch(failure => {
    const reason = whyUnanswered(errorText(failure))
    throw reason === undefined ? failure : new UnreachableError(reason)
  })
  const { status, body: text } = await within(timeout, sent)
  const answer: Answer = { status, ok: status >= 200 && status < 300, body: parse(text) }
  if (
    status === 403 &&
    answer.body?.error === 'TERMS_ACCEPTANCE_REQUIRED' &&
    epoch === useServerStore.getState().epoch
  )
    useServerStore.setState({ termsRequired: true })
  return answer
}

/** Gives the body of a success, and throws a `ServerError` for every other answer. */
export async function ask<T = unknown>(path: string, options?: RequestOptions): Promise<T> {
  const answer = await request(path, options)
  if (!answer.ok || answer.body === undefined) throw new ServerError(path, answer)
  return answer.body
}

/** Like `ask`, for what a server may not have: nothing after a 404. */
export async function askIfThere<T>(path: string, options?: RequestOptions): Promise<T | undefined> {
  const answer = await request(path, options)
  if (answer.status === 404) return undefined
  if (!answer.ok || !answer.body) throw new Error(`The server did not answer ${path} (${answer.status}).`)
  return answer.body
}

let wasReachable = true

export async function isApiReachable(server?: Server): Promise<boolean> {
  const probe = { method: 'HEAD', userId: null, timeout: 5000, server } as const
  const answer = await request('/api/health', probe).catch(() => {})
  const isReachable = answer?.ok ?? false
  if (isReachable && !wasReachable) console.info('[Network] API is reachable again')
  if (!answer && wasReachable) console.warn('[Network] API not reachable (offline or server unavailable)')
  return (wasReachable = isReachable)
}

function within<T>(timeout: number, work: Promise<T>): Promise<T> {
  const late = Promise.withResolvers<never>()
  const giveUp = () => late.reject(new UnreachableError(`no answer within ${timeout / 1000} seconds`, true))
  const timer = setTimeout(giveUp, timeout)
  return Promise.race([work, late.promise]).finally(() => clearTimeout(timer))
}

/**
 * The window stands still while it reads an answer. Those about a team of 100,000 entries have half as many values; with
 * tens of millions a server could stop the window for minutes.
 */
const mostValues = 1_000_000

/**
 * Counts the values by the commas between them and by the brackets: 16 MB of nested lists have no comma and take a
 * gigabyte. Signs in texts don't count: a stranger could fill a team's name with them, invite somebody, and so have the
 * list of all their teams refused.
 */
export function hasTooManyValues(text: string, most = mostValues): boolean {
  const signs = /[,[{"]/g
  let values = 0
  // Each value can have a name, so there are at most two texts to a comma.
  for (let steps = 0; signs.test(text); ++steps) {
    if (values === most || steps > 3 * most) return true
    const place = signs.lastIndex - 1
    if (text[place] === '"') signs.lastIndex = endOfText(text, place) + 1
    else ++values
  }
  return false
}

/** The place of the quote that ends the text which begins at `start`, or of the end of all. */
function endOfText(text: string, start: number): number {
  for (let end = text.indexOf('"', start + 1); end >= 0; end = text.indexOf('"', end + 1)) {
    let slashes = 0
    while (text[end - 1 - slashes] === '\\') ++slashes
    if (slashes % 2 === 0) return end
  }
  return text.length
}

function parse(text: string): unknown {
  if (hasTooManyValues(text)) return undefined
  try {
    const body: unknown = JSON.parse(text)
    return isReadable(body) ? body : undefined
  } catch {
    return undefined
  }
}

/**
 * Whether the back end can read the value when the page passes it on. It refuses a whole command if any argument is
 * nested too deeply or has half a surrogate pair. Members like that become null, so that only their own record is lost.
 */
function isReadable(value: unknown, levels = 64): boolean {
  if (typeof value === 'string') return value.isWellFormed()
  if (typeof value !== 'object' || value === null) return true
  if (levels === 0) return false
  const members = value as Record<string, unknown>
  // A list takes a hundred times as long with "for … in".
  if (Array.isArray(value)) {
    for (let i = 0; i < value.length; ++i) if (!isReadable(value[i], levels - 1)) value[i] = null
    return true
  }
  // "for … in" needs no list of the members: an answer about a large team has hundreds of thousands.
  for (const name in members)
    if (!name.isWellFormed()) delete members[name]
    else if (!isReadable(members[name], levels - 1)) members[name] = null
  return true
}
