// What the server says of itself, its terms, and an account's devices.
import { announcedLog } from '../log/log.mjs'
import { refused, texts } from '../refusal.mjs'
import { issueTicket, takeTicket, thirtyDays } from '../sessions.mjs'
import { concat, lengthPrefixed, littleEndian, publicKeyOf, signed, verifies } from '../signatures.mjs'
import { state } from '../state.mjs'

const terms = { version: '1', url: 'https://terms.example/' }

export function offlinePermit(asked, session, account) {
  const { deviceId } = texts(asked, 'deviceId')
  const { dekVersion } = account.wrap ?? refused('This account has no vault.')
  const issuedAt = Date.now()
  const expiresAt = issuedAt + thirtyDays
  const message = concat(
    littleEndian(1, 4),
    lengthPrefixed(account.id, deviceId),
    littleEndian(expiresAt, 8),
    littleEndian(dekVersion, 4),
    lengthPrefixed(session.id),
    littleEndian(issuedAt, 8),
  )
  return {
    version: 1,
    algorithm: 'ed25519',
    userId: account.id,
    deviceId,
    expiresAt,
    dekVersion,
    sessionId: session.id,
    issuedAt,
    signingPublicKey: publicKeyOf(state.permitKey),
    signature: signed(state.permitKey, message),
  }
}

export const open = {
  'GET /api/health': () => ({ keyTransparency: announcedLog() }),
  'GET /api/version': () => ({ apiContractVersion: 101, minSupportedClientContractVersion: 101 }),
}

export const signedIn = {
  'GET /api/account/terms': ({ account }) => ({ required: Boolean(account.termsDue), ...terms }),
  'POST /api/account/terms'({ body, account }) {
    if (body.version !== terms.version) refused('These are not the current terms.')
    account.termsDue = false
    return { required: false, ...terms }
  },
  'POST /api/devices/challenge': ({ account }) => ({ challenge: issueTicket(`device:${account.id}`) }),
  'POST /api/devices/attest'({ body, account }) {
    const { challenge, publicKey, signature } = texts(body, 'challenge', 'publicKey', 'signature')
    const message = `velith-device-attest/v1\n${challenge}`
    if (!takeTicket(`device:${account.id}`, challenge) || !verifies(publicKey, message, signature))
      refused('The proof of this device does not verify.')
    account.devices[publicKey] = texts(body, 'name', 'platform')
    return { recorded: true }
  },
  'POST /api/devices/offline-permit': ({ body, session, account }) => ({
    offlinePermit: offlinePermit(body, session, account),
  }),
}
