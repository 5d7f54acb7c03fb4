// Sessions, and what serves once and for a short while: login ids, challenges and mailed codes.
import { randomBytes, randomInt, randomUUID } from 'node:crypto'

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

export function endSessions(account, except) {
  for (const session of Object.values(state.sessions))
    if (session.userId === account.id && session !== except) delete state.sessions[session.token]
}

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
