import { notFound, Refusal, refuse } from './refusal.mjs'
import * as account from './routes/account.mjs'
import * as auth from './routes/auth.mjs'
import * as encryption from './routes/encryption.mjs'
import * as keys from './routes/keys.mjs'
import * as records from './routes/records.mjs'
import * as shares from './routes/shares.mjs'
import * as teams from './routes/teams.mjs'
import * as testing from './routes/testing.mjs'
import { sessionOf } from './sessions.mjs'
import { deliver } from './sockets.mjs'
import { save, state } from './state.mjs'

/**
 * An area exports its routes by who may call them: anybody (`open`), a session (`signedIn`), or a session of an
 * account that needs neither recovery nor to accept terms (`inGoodStanding`). A route gets the request and the
 * segments that stand for its "*", and gives the answer's body: nothing is {}, `noContent` is a 204.
 */
const routes = [account, auth, encryption, keys, records, shares, teams, testing].flatMap(area =>
  ['open', 'signedIn', 'inGoodStanding'].flatMap(access =>
    Object.entries(area[access] ?? {}).map(([name, run]) => ({
      pattern: new RegExp(`^${name.replaceAll('*', '([^/]+)')}$`),
      access,
      run,
    })),
  ),
)

const largestBody = 32 << 20

function admit(access, account) {
  if (access !== 'open' && !account) refuse(401, 'UNAUTHORIZED', 'Sign in first.')
  if (access !== 'inGoodStanding') return
  if (account.needsRecovery) refuse(423, 'RECOVERY_REQUIRED', 'Recover your vault first.')
  if (account.termsDue) refuse(403, 'TERMS_ACCEPTANCE_REQUIRED', 'TERMS_ACCEPTANCE_REQUIRED')
}

function parse(bytes) {
  if (bytes.length > largestBody) refuse(413, 'TOO_LARGE', 'The request is too large.')
  try {
    return (bytes.length > 0 && JSON.parse(bytes)) || {}
  } catch {
    refuse(400, 'BAD_REQUEST', 'The request is not JSON.')
  }
}

function route(request, bytes, headers) {
  const { pathname, searchParams } = new URL(request.url, 'http://server')
  const name = `${request.method === 'HEAD' ? 'GET' : request.method} ${pathname}`
  const { pattern, access, run } = routes.find(({ pattern }) => pattern.test(name)) ?? notFound('route')
  const token = /^Bearer (.+)$/.exec(request.headers.authorization)?.[1]
  const session = sessionOf(token)
  const account = session && state.accounts[session.userId]
  admit(access, account)
  const query = Object.fromEntries(searchParams)
  const segments = pattern.exec(name).slice(1).map(decodeURIComponent)
  return run({ body: parse(bytes), size: bytes.length, query, token, session, account, headers }, ...segments)
}

export async function answer(request, response) {
  const chunks = await request.toArray().catch(() => {})
  if (!chunks) return
  const headers = { 'content-type': 'application/json' }
  let status = 200
  let body
  try {
    body = route(request, Buffer.concat(chunks), headers)
    if (body === records.noContent) status = 204
  } catch (failure) {
    if (!(failure instanceof Refusal)) console.error(failure)
    status = failure.status ?? 500
    body = failure.body ?? { error: 'The server failed.', code: 'INTERNAL' }
  }
  save()
  response
    .writeHead(status, headers)
    .end(status === 204 ? undefined : JSON.stringify(body === undefined ? {} : body))
  deliver()
}
