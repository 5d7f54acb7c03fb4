// What a server says of a session and its account. All of it can be asked before the vault is open.
import type { Commands } from '@/bridge'
import { text } from '@/bridge/readers'

import { ask, askIfThere, request, ServerError, type RequestOptions } from './request'
import { useServerStore, type SessionEnd, type User } from './store'

export interface Session {
  user: User
  session: { expiresAt: number | string }
}

/** Only these answers mean that the session has ended: a 401 without the code may come from anything on the way. */
export async function getSession(userId: string, options?: RequestOptions): Promise<Session | SessionEnd> {
  const path = '/api/auth/get-session'
  const answer = await request(path, { userId, ...options })
  if (answer.ok && answer.body === null) return 'lost'
  if (answer.status === 401 && answer.body?.code === 'SESSION_REVOKED') return 'revoked'
  const { user, session } = answer.body ?? {}
  if (answer.ok && user?.id === userId && session)
    return { ...answer.body, user: { ...user, email: text(user.email) ?? '', name: text(user.name) } }
  throw new ServerError(path, answer)
}

export interface Terms {
  required: boolean
  version: unknown
  url?: unknown
}

export async function checkTermsStatus(userId: string, options?: RequestOptions): Promise<Terms> {
  const { ok, status, body } = await request('/api/account/terms', { userId, ...options })
  if (!ok) throw new Error(`Server responded ${status}`)
  if (typeof body?.required !== 'boolean') throw new Error('The server sent an unexpected Terms status.')
  useServerStore.setState({ termsRequired: body.required })
  return body
}

export interface EncryptionStatus {
  needsSetup: boolean
  needsRecoveryKeyConfirmation: boolean
  dekVersion?: number | null
}

export const checkSetup = (userId: string, options?: RequestOptions) =>
  ask<EncryptionStatus>('/api/encryption/status', { userId, ...options })

export const needsRecovery = async (userId: string, options?: RequestOptions) =>
  (await ask<{ needsRecovery?: boolean }>('/api/encryption/needs-recovery', { userId, ...options }))
    .needsRecovery === true

/**
 * The account's keys, sealed. The vault's key is there from the set-up on. Each of the others is null while it is
 * missing.
 */
export type EncryptionData = Commands['km_login_with_pending_export_key']['args']['encryptionData'] & {
  signingPublicKey: string | null
  x25519PublicKey: string | null
  recoveryProofPublicKey: string | null
}

export const encryptionData = (userId: string) => ask<EncryptionData>('/api/encryption/data', { userId })

export const recoveryData = (userId: string) =>
  askIfThere<{ recoveryBlob: string; recoveryNonce: string }>('/api/encryption/recovery-data', { userId })
