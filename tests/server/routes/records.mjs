// The sealed records of an account and of its teams. The first write to arrive wins.
import { conflict, refuse, refused } from '../refusal.mjs'
import { recordMessage, verifies } from '../signatures.mjs'
import { state } from '../state.mjs'
import { noteChangedEntry } from './shares.mjs'
import { acceptedIn, mayTakeEntriesOut, requireKeyVersion, stampVaults } from './teams.mjs'

export const noContent = Symbol('no content')

const kinds = [
  { kind: 'host', path: 'hosts', list: 'hosts' },
  { kind: 'folder', path: 'folders', list: 'folders' },
  { kind: 'ssh-key', path: 'vault/keys', list: 'vaultKeys' },
  { kind: 'identity', path: 'vault/identities', list: 'identities' },
  { kind: 'fingerprint', path: 'fingerprints', list: 'fingerprints' },
  { kind: 'settings', path: 'settings' },
]

const isText = value => typeof value === 'string'
const orNull = is => value => value === null || is(value)
const all = (is, names) => names.split(' ').map(name => [name, is])
const members = [
  ...all(isText, 'id encryptedCek cekNonce encryptedPayload payloadNonce payloadAad'),
  ...all(orNull(isText), 'userId teamId personalWorkspaceId folder folderId parentId hostnameHash'),
  ...all(Number.isInteger, 'cekVersion dekVersion schemaVersion createdAt updatedAt'),
  ['favorite', orNull(value => typeof value === 'boolean')],
  ['sortOrder', orNull(Number.isInteger)],
]

const largestRecord = 1 << 20

const readRecord = body =>
  Object.fromEntries(
    members.map(([name, is]) => [
      name,
      is(body[name] ?? null) ? (body[name] ?? null) : refused(`The record's ${name} is malformed.`),
    ]),
  )

const inSameVault = (a, b) => a.userId === b.userId && a.teamId === b.teamId

/** The team that this account may write to. */
function writableTeam(account, teamId) {
  const team = state.teams[teamId]
  if (!team || (acceptedIn(team, account)?.role ?? 'viewer') === 'viewer')
    refused('You may not change the entries of this team.')
  return team
}

/** Where the record lies: in a team or in the account's own vault. */
const vaultOf = (account, { teamId, userId }) =>
  teamId !== null
    ? writableTeam(account, teamId)
    : userId === account.id
      ? account
      : refused('This entry belongs to another vault.')

function put({ body, size, account }, kind, id) {
  if (size > largestRecord) refuse(413, 'TOO_LARGE', 'This entry is too large.')
  const record = readRecord(body)
  const vault = vaultOf(account, record)
  const team = vault !== account && vault
  const stored = state.records[id]
  const former = stored && !inSameVault(stored.record, record) ? vaultOf(account, stored.record) : vault
  if (
    record.id !== id ||
    (team && record.userId !== null) ||
    (kind === 'settings' && (team || id !== `settings-${account.id}`)) ||
    (kind !== 'settings' && id.startsWith('settings-')) ||
    (stored && stored.kind !== kind)
  )
    refused('This entry belongs to another vault.')
  if (!verifies(account.keys?.signingPublicKey, recordMessage(record, account.id), body.signature))
    refused("The entry's signature does not verify.")
  if (team) requireKeyVersion(team, body.tekVersion)
  else if (record.dekVersion !== account.wrap.dekVersion)
    refused('The entry is sealed with another vault key.')

  // A rotation may have come between a write whose answer was lost and the next try.
  const isSame = ([name]) =>
    stored.record[name] === record[name] || (team && ['encryptedCek', 'cekNonce'].includes(name))
  if (stored && members.every(isSame)) return { syncedAt: stored.record.syncedAt }
  const isTwin = other =>
    other !== stored && inSameVault(other.record, record) && other.record.hostnameHash === record.hostnameHash
  if ((body.syncedAt ?? null) !== (stored?.record.syncedAt ?? null)) conflict()
  if (kind === 'fingerprint' && record.hostnameHash !== null && Object.values(state.records).some(isTwin))
    conflict()
  if (former !== vault && former !== account && !mayTakeEntriesOut(former, account))
    refused('Your role in this team may not take entries out of it.')

  record.syncedAt = stampVaults(former, vault)
  state.records[id] = { kind, record, signature: body.signature }
  if (former !== vault) former.deleted[id] = record.syncedAt
  delete vault.deleted[id]
  noteChangedEntry(id)
  return { syncedAt: record.syncedAt }
}

function remove({ query, account }, kind, id) {
  const record = state.records[id]?.kind === kind ? state.records[id].record : undefined
  const team = record?.teamId && writableTeam(account, record.teamId)
  if (!team && record?.userId !== account.id)
    return { syncedAt: Object.hasOwn(account.deleted, id) ? account.deleted[id] : account.cursor }
  if (query.syncedAt !== String(record.syncedAt)) conflict()

  const vault = team || account
  const syncedAt = (vault.deleted[id] = stampVaults(vault))
  delete state.records[id]
  noteChangedEntry(id)
  return { syncedAt }
}

function snapshot({ query, account }) {
  if (query.cursor === String(account.cursor)) return noContent
  const teams = Object.values(state.teams).filter(team => acceptedIn(team, account))
  const visible = Object.values(state.records).filter(
    ({ record }) => record.userId === account.id || teams.some(team => team.id === record.teamId),
  )
  const ofKind = kind => visible.filter(stored => stored.kind === kind).map(({ record }) => record)
  return {
    cursor: account.cursor,
    ...Object.fromEntries(kinds.filter(({ list }) => list).map(({ kind, list }) => [list, ofKind(kind)])),
    teamKeys: [],
    deletedIds: [...new Set([account, ...teams].flatMap(({ deleted }) => Object.keys(deleted)))],
    settings: ofKind('settings')[0] ?? null,
    teamsStamp: account.teamsStamp,
  }
}

export const inGoodStanding = Object.fromEntries([
  ['GET /api/sync', snapshot],
  ...kinds.flatMap(({ kind, path }) => [
    [`PUT /api/${path}/*`, (request, id) => put(request, kind, id)],
    [`DELETE /api/${path}/*`, (request, id) => remove(request, kind, id)],
  ]),
])
