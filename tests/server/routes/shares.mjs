// Single entries shared with single people. Each change by the owner comes with the entry's next signed list.
import { conflict, notFound, refused, shortTexts, texts } from '../refusal.mjs'
import { lengthPrefixed, sha256, verifies } from '../signatures.mjs'
import { tell } from '../sockets.mjs'
import { accountAt, liedAbout, normalEmail, state } from '../state.mjs'
import { keysOf } from './keys.mjs'

const sharesOf = entryId => Object.values(state.shares).filter(share => share.entryId === entryId)
const recipientOf = share => accountAt(share.email)
const sealOf = from => texts(from, 'wrappedCek', 'wrappedCekNonce')

function wrapHashOf(entryId) {
  const { encryptedCek, cekNonce } = state.records[entryId].record
  return sha256(`${encryptedCek}|${cekNonce}`).toString('hex')
}

const isRotationDue = entry => entry.hasLostRecipient || entry.ownerWrapHash !== wrapHashOf(entry.entryId)

function announce(entry, ...former) {
  const people = [state.accounts[entry.ownerId], ...[...sharesOf(entry.entryId), ...former].map(recipientOf)]
  for (const account of new Set(people.filter(Boolean))) tell(account, { type: 'account:shares_changed' })
}

/** An entry that has moved to a team is nobody's to share. */
const isOwners = ({ entryId, ownerId }) => state.records[entryId]?.record.userId === ownerId

/** After a record was written, moved or deleted. */
export function noteChangedEntry(entryId) {
  const entry = state.sharedEntries[entryId]
  if (!entry) return
  announce(entry)
  if (isOwners(entry)) return
  // The list stays: should the entry come back, from a team or a backup, its owner's devices take no older one.
  for (const { id } of sharesOf(entryId)) delete state.shares[id]
}

/** What a shared entry keeps of its next list, when that is the owner's and follows the stored one. */
function nextList(owner, entryId, signedList) {
  const shareList = texts(signedList, 'list', 'signature')
  const message = lengthPrefixed('velith-entry-share-list-v1', shareList.list)
  if (!verifies(owner.keys?.signingPublicKey, message, shareList.signature))
    refused('The share list is not yours.')
  const list = JSON.parse(shareList.list)
  if (list.ownerId !== owner.id || list.entryId !== entryId) refused('The share list names another entry.')
  const stored = state.sharedEntries[entryId]
  if (list.seq !== (stored?.seq ?? 0) + 1) conflict()
  const { seq, generation, ownerWrapHash } = list
  return { shareList, formerList: stored?.shareList, seq, generation, ownerWrapHash }
}

function ownEntry(account, entryId) {
  const entry = state.sharedEntries[entryId]
  return entry?.ownerId === account.id && isOwners(entry) ? entry : notFound('share')
}

function sentBy(account) {
  const isLie = account === liedAbout('old-share-list')
  return Object.values(state.sharedEntries)
    .filter(entry => entry.ownerId === account.id && isOwners(entry))
    .map(entry => ({
      ...texts(entry, 'entryId', 'entityType'),
      shareList: (isLie && entry.formerList) || entry.shareList,
      rotationDue: isRotationDue(entry),
      shares: sharesOf(entry.entryId).map(({ id, email, status }) => ({ id, email, status })),
    }))
}

function asReceived(share, account) {
  const entry = state.sharedEntries[share.entryId]
  const status = share.status === 'active' && isRotationDue(entry) ? 'accepted' : share.status
  const keys = keysOf(state.accounts[entry.ownerId], account)
  const { userId, email, name } = keys
  const owner = { userId, email, name }
  const known = { id: share.id, status, ...texts(entry, 'entryId', 'entityType'), owner }
  if (status !== 'active') return known
  const { record, signature } = state.records[entry.entryId]
  return {
    ...known,
    owner: keys,
    generation: entry.generation,
    ...sealOf(share),
    shareList: entry.shareList,
    entry: {
      entryId: record.id,
      cekVersion: String(record.cekVersion),
      ...texts(record, 'encryptedCek', 'cekNonce', 'encryptedPayload', 'payloadNonce', 'payloadAad'),
      signature,
    },
    personalWorkspaceId: record.personalWorkspaceId,
  }
}

function create({ body, account }) {
  const { id, entryId, entityType } = shortTexts(body, 'id', 'entryId', 'entityType')
  const email = normalEmail(texts(body, 'email').email)
  const stored = state.records[entryId]
  if (
    stored?.record.userId !== account.id ||
    stored.kind !== entityType ||
    !['host', 'identity', 'ssh-key'].includes(entityType)
  )
    refused('This entry cannot be shared.')
  if (email === account.email) refused('This is your own email.')
  if (state.shares[id] || sharesOf(entryId).some(share => share.email === email))
    refused('This entry is shared with this person already.')
  const list = nextList(account, entryId, body.shareList)
  const entry = (state.sharedEntries[entryId] ??= {
    entryId,
    entityType,
    ownerId: account.id,
    hasLostRecipient: false,
  })
  state.shares[id] = { id, entryId, email, status: 'invited' }
  announce(Object.assign(entry, list))
}

function end({ body, account }, id) {
  const share = state.shares[id]
  if (!share) return
  const entry = state.sharedEntries[share.entryId]
  if (recipientOf(share) !== account)
    Object.assign(ownEntry(account, entry.entryId), nextList(account, entry.entryId, body.shareList))
  // One whom a rewrap left out has no seal any more, and no key that still counts.
  if (share.status === 'active') entry.hasLostRecipient = true
  delete state.shares[id]
  announce(entry, share)
}

/** A share of the account's own that was accepted. */
function acceptedShare(account, id) {
  const share = state.shares[id] ?? notFound('share')
  ownEntry(account, share.entryId)
  return share.status === 'invited' ? refused('This share was not accepted yet.') : share
}

function seal({ body, account }, id) {
  const share = acceptedShare(account, id)
  const entry = state.sharedEntries[share.entryId]
  const list = nextList(account, entry.entryId, body.shareList)
  if (isRotationDue(entry) || body.generation !== entry.generation) conflict()
  Object.assign(share, sealOf(body), { status: 'active' })
  announce(Object.assign(entry, list))
}

function rewrap({ body, account }, entryId) {
  const entry = ownEntry(account, entryId)
  const list = nextList(account, entryId, body.shareList)
  const seals = new Map(body.wraps?.map(wrap => [wrap.shareId, sealOf(wrap)]))
  if (body.expectedGeneration !== entry.generation || list.ownerWrapHash !== wrapHashOf(entryId)) conflict()
  for (const { id, email, status } of sharesOf(entryId))
    if (status !== 'invited')
      state.shares[id] = {
        id,
        entryId,
        email,
        status: seals.has(id) ? 'active' : 'accepted',
        ...seals.get(id),
      }
  announce(Object.assign(entry, list, { hasLostRecipient: false }))
}

export const inGoodStanding = {
  'GET /api/shares': ({ account }) => ({
    sent: sentBy(account),
    received: Object.values(state.shares)
      .filter(({ email }) => email === account.email)
      .map(share => asReceived(share, account)),
  }),
  'POST /api/shares': create,
  'POST /api/shares/*/accept'({ account }, id) {
    const share = state.shares[id]?.email === account.email ? state.shares[id] : notFound('share')
    if (share.status === 'invited') share.status = 'accepted'
    announce(state.sharedEntries[share.entryId])
  },
  'POST /api/shares/*/end': end,
  'GET /api/shares/*/recipient-key': ({ account }, id) =>
    keysOf(recipientOf(acceptedShare(account, id)), account),
  'POST /api/shares/*/seal': seal,
  'POST /api/shares/entries/*/rewrap': rewrap,
}
