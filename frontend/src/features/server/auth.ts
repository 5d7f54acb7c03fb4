// Proving a password to a server that never learns it. Each exchange also gives the export key, which opens the vault.
import { currentServer } from './address'
import { keyStretching, opaque, withExchange } from './opaque'
import { ask, hasCode, orUnanswered, ServerError, WrongPasswordError } from './request'
import type { User } from './store'

export const normalEmail = (email: string) => email.trim().toLowerCase()

export const isEmail = (email: string) => /^[^\s@]+@[^\s@]+\.[^\s@]+$/.test(email.trim())

export const emailFault = (email: string) => (isEmail(email) ? '' : 'Enter your email address.')

/** These routes need no session. */
const post = <T>(path: string, body: object, persistBodyToken = false) =>
  ask<T>(`/api/${path}`, { body, userId: null, persistBodyToken })

/** The first two messages of a sign-in. A wrong password shows here already, and so does an unknown email. */
const prove = (email: string, password: string) =>
  withExchange(async () => {
    const { clientLoginState, startLoginRequest } = await opaque('startLogin', { password })
    const { loginId, loginResponse } = await post<{ loginId: string; loginResponse: string }>(
      'auth/opaque/login/start',
      { email, startLoginRequest },
    )
    const finished = await opaque('finishLogin', { clientLoginState, loginResponse, password, keyStretching })
    if (!finished) throw new WrongPasswordError()
    return {
      exportKey: finished.exportKey,
      proof: { loginId, finishLoginRequest: finished.finishLoginRequest },
    }
  })

export const deriveExportKeyOpaque = async (email: string, password: string) =>
  (await prove(email, password)).exportKey

/** If the result has neither a user nor a pending second factor, the email address must be verified first. */
export async function signIn(email: string, password: string) {
  const { exportKey, proof } = await prove(email, password)
  try {
    const { user, pending } = await post<{ user?: User; pending?: string }>('auth/opaque/login/finish', proof)
    if (!user?.id && !pending) throw new Error("The server's answer to the sign-in can't be read.")
    return { exportKey, user, pending }
  } catch (failure) {
    if (hasCode(failure, 'EMAIL_NOT_VERIFIED')) return { exportKey }
    throw failure instanceof ServerError && failure.status === 401 ? new WrongPasswordError() : failure
  }
}

export type Scope = 'vault:keys' | 'vault:recovery-key' | 'account:password'

/** Lets the session do what the scope names for ten minutes. Gives the export key. */
export async function stepUp({ id, email }: User, password: string, scope: Scope): Promise<string> {
  const { exportKey, proof } = await prove(email, password)
  await ask('/api/auth/opaque/stepup/verify', { body: { ...proof, scope }, userId: id })
  return exportKey
}

/** The record for a new password. The caller brings it to the server. */
export const register = (
  password: string,
  start: (body: object) => Promise<{ registrationResponse: string }>,
) =>
  withExchange(async () => {
    const { clientRegistrationState, registrationRequest } = await opaque('startRegistration', { password })
    const { registrationResponse } = await start({ registrationRequest })
    return opaque('finishRegistration', {
      clientRegistrationState,
      registrationResponse,
      password,
      keyStretching,
    })
  })

interface NewAccount {
  email: string
  name: string
  password: string
  /** A vault that moves to a server keeps its id. The token lets a later try take the same id again. */
  userId?: string
  reclaimToken?: string
}

/** Succeeds also when the email has an account already: only the sign-in after it tells. */
export async function signUp({ password, ...account }: NewAccount): Promise<void> {
  const { registrationRecord } = await register(password, body =>
    post('auth/opaque/register/start', { email: account.email, ...body }),
  )
  const termsAccepted = currentServer()?.mode === 'cloud'
  await post('auth/opaque/register/finish', { ...account, registrationRecord, termsAccepted })
}

export async function resetPassword(email: string, otp: string, password: string): Promise<void> {
  const { registrationRecord } = await register(password, body =>
    post('auth/opaque/register/reset/start', { email, ...body }),
  )
  await post('auth/opaque/register/reset/finish', { email, otp, registrationRecord }).catch(wrongCode)
}

export const sendCode = (email: string, type: 'email-verification' | 'forget-password') =>
  post('auth/email-otp/send-verification-otp', { email, type })

export async function verifyEmail(email: string, otp: string): Promise<User> {
  const verified = await post<{ user: User }>('auth/email-otp/verify-email', { email, otp })
    // If the server has taken the code, the email is verified, and it would send no other one.
    .catch(orUnanswered('may have taken the code. If it is refused now, begin again with your password.'))
    .catch(wrongCode)
  return verified.user
}

function wrongCode(failure: unknown): never {
  if (hasCode(failure, 'OTP_EXPIRED')) throw new Error('The code has expired. Send a new one.')
  if (failure instanceof ServerError && failure.status === 400)
    throw new Error('This code is not right. Check it, or send a new one.')
  throw failure
}

type SessionInBody = { userId: string; email: string }

export async function verifySecondFactor(pending: string, code: string): Promise<User> {
  const { userId, email } = await post<SessionInBody>('2fa/verify', { pending, code }, true)
  return { id: userId, email }
}

export const exchangeLinkCode = (code: string) =>
  post<Partial<SessionInBody> & { pending?: string }>('oauth/exchange', { code }, true)
