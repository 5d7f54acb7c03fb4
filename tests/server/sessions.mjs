// Sessions, and what serves once and for a short while: login ids, challenges and mailed codes.
import { createHash, randomBytes, randomInt, randomUUID } from 'node:crypto'

import { refuse } from './refusal.mjs'
import { state } from './state.mjs'

const tenMinutes = 600_000
export const thirtyDays = 30 * 86_400_000

export const newToken = () => randomBytes(32).toString('base64url')

export function startSession(account) {
  const token = newToken()
  state.sessions[token] = {
    id: randomUUID(),
    userId: account.id,
    token,
    expiresAt: Date.now() + thirtyDays,
    scopes: {},
  }
  return token
}

export function sessionOf(token) {
  const session = state.sessions[token]
  return session?.expiresAt > Date.now() ? session : undefined
}

const hashOf = token => createHash('sha256').update(token).digest('hex')

/** Remembers for as long as the session would have lasted that somebody has ended it. */
export function endSession({ token, expiresAt }) {
  state.revoked[hashOf(token)] = expiresAt
  delete state.sessions[token]
}

export const wasRevoked = token => token !== undefined && state.revoked[hashOf(token)] > Date.now()

export const sessionsOf = account =>
  Object.values(state.sessions).filter(({ userId }) => userId === account.id)

export const endSessions = (account, except) =>
  sessionsOf(account)
    .filter(session => session !== except)
    .forEach(endSession)

export const grantScope = (session, scope) => (session.scopes[scope] = Date.now() + tenMinutes)

export function requireScope(session, ...scopes) {
  if (!scopes.some(scope => session.scopes[scope] > Date.now()))
    refuse(403, 'STEP_UP_REQUIRED', 'Confirm your password first.')
}

export function issueTicket(kind, content, name = newToken()) {
  state.tickets[`${kind}:${name}`] = { ...content, expiresAt: Date.now() + tenMinutes }
  return name
}

export function takeTicket(kind, name) {
  const ticket = state.tickets[`${kind}:${name}`]
  delete state.tickets[`${kind}:${name}`]
  return ticket?.expiresAt > Date.now() ? ticket : undefined
}

export function mailCode(type, account, name = account.email) {
  const code = String(randomInt(1_000_000)).padStart(6, '0')
  state.mail.push({ to: account.email, type, code })
  return issueTicket(type, { code, userId: account.id, triesLeft: 5 }, name)
}

/** The account to which that code was mailed. */
export function takeCode(type, name, code) {
  const ticket = state.tickets[`${type}:${name}`]
  const isRight = ticket?.code === code
  if (ticket && !isRight && --ticket.triesLeft > 0) refuse(400, 'INVALID_OTP', 'This code is not right.')
  if (!takeTicket(type, name)) refuse(400, 'OTP_EXPIRED', 'The code has expired.')
  if (!isRight) refuse(400, 'INVALID_OTP', 'This code is not right.')
  return state.accounts[ticket.userId]
}
