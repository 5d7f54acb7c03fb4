// An account's wrapped data key, its two key pairs and its recovery key.
import { notFound, refuse, refused, shortTexts, texts } from '../refusal.mjs'
import { grantScope, issueTicket, requireScope, takeTicket } from '../sessions.mjs'
import { verifies } from '../signatures.mjs'
import { offlinePermit } from './account.mjs'

const signingKeys = ['signingPublicKey', 'encryptedSigningKey', 'signingKeyNonce']
const agreementKeys = ['x25519PublicKey', 'encryptedPrivateKey', 'privateKeyNonce']
const purposes = ['complete-recovery', 'replace-recovery-key']

const alreadySet = () => refuse(409, 'ALREADY_SET', 'This account has these keys already.')

const saveKeys =
  names =>
  ({ body, session, account }) => {
    requireScope(session, 'vault:keys')
    if (!account.wrap) notFound('vault')
    if (account.keys[names[0]]) alreadySet()
    Object.assign(account.keys, shortTexts(body, ...names))
  }

/** Only who has the data key can make it. */
function requireProof(account, purpose, { challenge, proof }) {
  const message = ['velith-recovery-proof-v1', account.id, purpose, challenge].join('\n')
  if (
    !takeTicket(`${purpose}:${account.id}`, challenge) ||
    !verifies(account.recovery?.recoveryProofPublicKey, message, proof)
  )
    refuse(403, 'INVALID_PROOF', 'The proof of the vault key does not verify.')
}

function saveRecoveryKey({ body, session, account }) {
  requireScope(session, 'vault:keys', 'vault:recovery-key')
  const recovery = texts(body, 'recoveryBlob', 'recoveryNonce', 'recoveryProofPublicKey')
  const binding = ['velith-recovery-proof-key-v1', account.id, recovery.recoveryProofPublicKey].join('\n')
  if (account.recovery && !body.proof) alreadySet()
  if (!verifies(account.keys?.signingPublicKey, binding, body.recoveryProofKeySignature))
    refused('The proof key is not signed by this account.')
  if (account.recovery) requireProof(account, 'replace-recovery-key', body)
  account.recovery = recovery
}

export const signedIn = {
  'GET /api/encryption/status': ({ account: { wrap, recovery } }) => ({
    needsSetup: !wrap,
    needsRecoveryKeyConfirmation: Boolean(wrap) && !recovery?.isConfirmed,
    dekVersion: wrap?.dekVersion,
  }),
  'GET /api/encryption/needs-recovery': ({ account }) => ({ needsRecovery: Boolean(account.needsRecovery) }),
  'GET /api/encryption/data': ({ query, session, account }) => ({
    ...(account.wrap ?? notFound('vault')),
    ...account.keys,
    recoveryProofPublicKey: account.recovery?.recoveryProofPublicKey ?? null,
    ...(query.deviceId && { offlinePermit: offlinePermit(query, session, account) }),
  }),
  'GET /api/encryption/recovery-data': ({ account }) =>
    texts(account.recovery ?? notFound('recovery key'), 'recoveryBlob', 'recoveryNonce'),
  'POST /api/encryption/complete-setup'({ body, session, account }) {
    if (account.wrap) alreadySet()
    const wrap = texts(body, 'encryptedDek', 'dekNonce', 'argon2Salt')
    account.wrap = { ...wrap, argon2Params: body.argon2Params, dekVersion: 1 }
    account.keys = Object.fromEntries(
      [...signingKeys, ...agreementKeys, 'signedKeyList'].map(name => [name, null]),
    )
    grantScope(session, 'vault:keys')
  },
  'POST /api/encryption/save-signing-keys': saveKeys(signingKeys),
  'POST /api/encryption/save-x25519-keys': saveKeys(agreementKeys),
  'POST /api/encryption/save-recovery-key': saveRecoveryKey,
  'POST /api/encryption/confirm-recovery-key'({ account }) {
    if (!account.recovery) notFound('recovery key')
    account.recovery.isConfirmed = true
  },
  'POST /api/encryption/recovery-challenge'({ body: { purpose }, account }) {
    if (!purposes.includes(purpose)) refused('There is no such purpose.')
    return { challenge: issueTicket(`${purpose}:${account.id}`) }
  },
  'POST /api/encryption/complete-recovery'({ body, account }) {
    const wrap = texts(body, 'encryptedDek', 'dekNonce')
    requireProof(account, 'complete-recovery', body)
    Object.assign(account.wrap, wrap)
    account.needsRecovery = false
  },
}
