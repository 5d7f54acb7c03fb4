// With auto-unlock a server account opens without its server, for as long as the server's signed permit lasts.
import { callCommand } from '@/bridge'

import { ask, type RequestOptions } from '../server/request'
import { encryptionData, type EncryptionData, type Session } from '../server/session'

interface Permit {
  issuedAt: number
  expiresAt: number
}

/** Stores the offline copy anew, with a new permit. The vault must be open. */
export async function renewOfflineCopy(session: Session, data?: EncryptionData): Promise<void> {
  const userId = session.user.id
  data ??= await encryptionData(userId)
  const body = { deviceId: await callCommand('cache_get_device_id') }
  const { offlinePermit } = await ask<{ offlinePermit: Permit }>('/api/devices/offline-permit', {
    userId,
    body,
  })
  await store(session, data, offlinePermit)
}

/**
 * Renews the offline copy of a locked vault. Until the vault is open, the session's token is sent only with requests
 * that help to open it, so the permit comes with the account's keys.
 */
export async function renewLockedOfflineCopy(session: Session, options: RequestOptions): Promise<void> {
  const path = `/api/encryption/data?deviceId=${await callCommand('cache_get_device_id')}`
  const { offlinePermit, ...data } = await ask<EncryptionData & { offlinePermit: Permit }>(path, {
    userId: session.user.id,
    ...options,
  })
  await store(session, data, offlinePermit)
}

async function store({ user, session }: Session, encryptionData: EncryptionData, offlinePermit: Permit) {
  const userId = user.id
  const earlier = await callCommand('cache_load_offline_session', { userId }).catch(() => null)
  const times = {
    createdAt: earlier ? (JSON.parse(earlier).createdAt as number) : Date.now(),
    lastRefreshedAt: offlinePermit.issuedAt,
    expiresAt: offlinePermit.expiresAt,
  }
  const snapshot = {
    version: 1,
    userId,
    email: user.email,
    ...times,
    betterAuthSession: {
      user,
      session: { token: '', expiresAt: new Date(session.expiresAt).getTime() || 0 },
    },
    encryptionData,
    status: { needsRecovery: false, needsSetup: false, setupDekVersion: encryptionData.dekVersion },
    offlinePermit,
  }
  await callCommand('cache_store_offline_session', {
    userId,
    email: user.email,
    displayName: user.name || null,
    snapshotJson: JSON.stringify(snapshot),
    ...times,
  })
}

/**
 * Deletes the offline copy: from then on only the password and the server open the account. A vault that is open stays
 * so. Each step alone is enough, so the others are taken also when one fails.
 */
export const forgetOfflineCopy = (userId: string): Promise<unknown> =>
  callCommand('sek_disable_auto_unlock', { userId })
    .finally(() => callCommand('cache_delete_remembered_session', { userId }))
    .finally(() => callCommand('cache_delete_offline_session', { userId }))
