// Signing up and in. The password exchange is OPAQUE, with the email as the user's identifier.
import { randomUUID } from 'node:crypto'

import { server as opaque } from '@serenity-kit/opaque'

import { refuse, refused, shortTexts, texts } from '../refusal.mjs'
import {
  endSession,
  endSessions,
  grantScope,
  issueTicket,
  mailCode,
  newToken,
  requireScope,
  startSession,
  takeCode,
  takeTicket,
  wasRevoked,
} from '../sessions.mjs'
import { accountAt, normalEmail, state } from '../state.mjs'

const uuid = /^[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}$/i
const scopes = ['vault:keys', 'vault:recovery-key', 'account:password']

const userOf = ({ id, email, name }) => ({ id, email, name })
const emailOf = body => normalEmail(texts(body, 'email').email)
const wrongPassword = () => refuse(401, 'INVALID_CREDENTIALS', 'Incorrect email or password.')

function exchange(step, members) {
  try {
    return step({ serverSetup: state.opaque, ...members })
  } catch {
    refuse(400, 'BAD_REQUEST', 'The password exchange could not be read.')
  }
}

const startRegistration = (email, body) =>
  exchange(opaque.createRegistrationResponse, {
    userIdentifier: email,
    ...texts(body, 'registrationRequest'),
  })

function register({ body }) {
  const email = emailOf(body)
  const { name, registrationRecord } = shortTexts(body, 'name', 'registrationRecord')
  const id = body.userId ?? randomUUID()
  const earlier = state.accounts[id]
  if (!uuid.test(id) || (earlier && !(earlier.reclaimToken && earlier.reclaimToken === body.reclaimToken)))
    refused('This account id cannot be used.')
  // Another registration has another export key, with which the stored wrap would never open again.
  if (earlier?.wrap || (accountAt(email) ?? earlier) !== earlier) return
  state.accounts[id] = {
    id,
    cursor: 0,
    teamsStamp: 0,
    deleted: {},
    devices: {},
    reclaimToken: body.reclaimToken,
    ...earlier,
    email,
    name,
    registrationRecord,
    isVerified: earlier?.email === email && earlier.isVerified,
  }
}

function startLogin({ body }) {
  const email = emailOf(body)
  const registrationRecord = accountAt(email)?.registrationRecord
  const { serverLoginState, loginResponse } = exchange(opaque.startLogin, {
    userIdentifier: email,
    registrationRecord,
    ...texts(body, 'startLoginRequest'),
  })
  return { loginId: issueTicket('login', { email, registrationRecord, serverLoginState }), loginResponse }
}

/** The account whose present password was proved. */
function finishLogin(body) {
  const { email, registrationRecord, serverLoginState } = takeTicket('login', body.loginId) ?? wrongPassword()
  try {
    opaque.finishLogin({ serverLoginState, finishLoginRequest: body.finishLoginRequest })
  } catch {
    wrongPassword()
  }
  const account = accountAt(email)
  return account && account.registrationRecord === registrationRecord ? account : wrongPassword()
}

function mint(account, headers) {
  headers['set-auth-token'] = startSession(account)
  return { user: userOf(account) }
}

const sessionInBody = account => ({
  userId: account.id,
  email: account.email,
  sessionToken: startSession(account),
})

const askForSecondFactor = account =>
  account.hasSecondFactor && { pending: mailCode('second-factor', account, newToken()) }

export const open = {
  'POST /api/auth/opaque/register/start': ({ body }) => startRegistration(emailOf(body), body),
  'POST /api/auth/opaque/register/finish': register,
  'POST /api/auth/opaque/login/start': startLogin,
  'POST /api/auth/opaque/login/finish'({ body, headers }) {
    const account = finishLogin(body)
    if (!account.isVerified) refuse(403, 'EMAIL_NOT_VERIFIED', 'Verify your email first.')
    return askForSecondFactor(account) || mint(account, headers)
  },
  'POST /api/auth/email-otp/send-verification-otp'({ body }) {
    const account = accountAt(emailOf(body))
    if (
      account &&
      (body.type === 'forget-password' || (body.type === 'email-verification' && !account.isVerified))
    )
      mailCode(body.type, account)
  },
  'POST /api/auth/email-otp/verify-email'({ body, headers }) {
    const account = takeCode('email-verification', emailOf(body), texts(body, 'otp').otp)
    if (account.isVerified || account.email !== emailOf(body))
      refuse(400, 'INVALID_OTP', 'This code is not right.')
    account.isVerified = true
    return mint(account, headers)
  },
  'POST /api/auth/opaque/register/reset/start': ({ body }) => startRegistration(emailOf(body), body),
  'POST /api/auth/opaque/register/reset/finish'({ body }) {
    const { otp, registrationRecord } = texts(body, 'otp', 'registrationRecord')
    const account = takeCode('forget-password', emailOf(body), otp)
    Object.assign(account, { registrationRecord, isVerified: true, needsRecovery: Boolean(account.wrap) })
    endSessions(account)
  },
  'POST /api/2fa/verify': ({ body }) =>
    sessionInBody(takeCode('second-factor', body.pending, texts(body, 'code').code)),
  'POST /api/oauth/exchange'({ body }) {
    const { userId } =
      takeTicket('link', body.code) ?? refuse(400, 'INVALID_CODE', 'The sign-in link was refused.')
    return askForSecondFactor(state.accounts[userId]) || sessionInBody(state.accounts[userId])
  },
  'GET /api/auth/get-session'({ token, session, account }) {
    if (wasRevoked(token)) refuse(401, 'SESSION_REVOKED', 'This device was signed out.')
    if (!session) return null
    const { id, userId, expiresAt } = session
    return { user: userOf(account), session: { id, userId, token, expiresAt } }
  },
}

export const signedIn = {
  'POST /api/auth/sign-out': ({ session }) => endSession(session),
  'POST /api/auth/opaque/stepup/verify'({ body, session, account }) {
    if (!scopes.includes(body.scope)) refused('There is no such scope.')
    if (finishLogin(body) !== account) wrongPassword()
    grantScope(session, body.scope)
  },
  'POST /api/auth/opaque/register/change/start': ({ body, account }) =>
    startRegistration(account.email, body),
  'POST /api/auth/opaque/register/change/finish'({ body, session, account }) {
    requireScope(session, 'account:password')
    if (!account.wrap || account.needsRecovery) refused('This account has no open vault.')
    const wrap = texts(body, 'encryptedDek', 'dekNonce')
    Object.assign(account, texts(body, 'registrationRecord'))
    Object.assign(account.wrap, wrap)
    endSessions(account, session)
  },
}
