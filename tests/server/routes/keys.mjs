// People's public keys, and what the log says of them.
import { history, lookUp, publish } from '../log/log.mjs'
import { notFound, refuse, refused, texts } from '../refusal.mjs'
import { keyListData, keyListMessage, verifies } from '../signatures.mjs'
import { liedAbout, state } from '../state.mjs'

/** What the asking account is told of a person. */
export function keysOf(person, asker) {
  const isLie = person !== asker && person === liedAbout('swap-key', 'swap-key-in-log', 'broken-promise')
  const keys = isLie ? state.lie.keys : person.keys
  return {
    userId: person.id,
    email: person.email,
    name: person.name,
    x25519PublicKey: keys?.x25519PublicKey ?? null,
    signingPublicKey: keys?.signingPublicKey ?? null,
    signedKeyList: keys?.signedKeyList ?? null,
    keyTransparency: lookUp(person.id, isLie && state.lie.lie === 'broken-promise'),
  }
}

function saveKeyList({ body, account }) {
  const list = texts(body, 'data', 'signature')
  const keys = account.keys ?? notFound('vault')
  const createdAt = Number(/"createdAt":(\d+)}$/.exec(list.data)?.[1])
  if (
    list.data !== keyListData(account.id, keys, createdAt) ||
    !verifies(keys.signingPublicKey, keyListMessage(list.data), list.signature)
  )
    refused("This is not a signed list of this account's keys.")
  if (keys.signedKeyList) return
  keys.signedKeyList = list
  publish(account.id, list)
}

function audit(userId, { fromRevision }) {
  if (state.lie.lie === 'silent-log') refuse(500, 'INTERNAL', 'The log does not answer.')
  return history(userId, Number(fromRevision) || 0) ?? notFound('log')
}

export const signedIn = {
  'POST /api/encryption/save-key-list': saveKeyList,
  'GET /api/kt/self': ({ query, account }) => audit(account.id, query),
  'GET /api/kt/label': ({ query }) => audit(texts(query, 'userId').userId, query),
}
