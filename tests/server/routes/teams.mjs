// Teams. Each change of the members or the key comes with a signed link of the team's chain.
import { follows, membersAfter } from '../key-chain.mjs'
import { conflict, notFound, refuse, refused, shortTexts, texts } from '../refusal.mjs'
import { stamp, tell } from '../sockets.mjs'
import { accountAt, liedAbout, state } from '../state.mjs'
import { keysOf } from './keys.mjs'

const defaultPolicy = {
  sessionLogs: true,
  hardwareKeysOnly: false,
  agents: null,
  egressToPersonalMinRole: 'admin',
}

const isAdmin = role => role === 'owner' || role === 'admin'
const memberOf = (team, userId) => team.members.find(member => member.userId === userId)
const accountsOf = team => team.members.map(({ userId }) => state.accounts[userId])
const headOf = team => team.keyChain.at(-1)
const payloadOf = from => shortTexts(from, 'encryptedPayload', 'payloadNonce')
const blobOf = from => shortTexts(from, 'inviteBlob', 'inviteBlobNonce')
const wrapOf = (from, tekVersion) => ({ ...texts(from, 'encryptedTek', 'tekNonce'), tekVersion })
const recordsOf = team => Object.values(state.records).filter(({ record }) => record.teamId === team.id)

export function acceptedIn(team, account) {
  const member = memberOf(team, account.id)
  return member?.wrap ? member : undefined
}

/** From the lowest up. */
const roles = ['viewer', 'maintainer', 'admin', 'owner']

export const mayTakeEntriesOut = (team, account) =>
  roles.indexOf(acceptedIn(team, account)?.role) >= roles.indexOf(team.policy.egressToPersonalMinRole)

/** For a change in these vaults, each a team or an account. Everybody in any of them hears of it. */
export function stampVaults(...vaults) {
  const teams = vaults.filter(({ members }) => members)
  const accounts = vaults.flatMap(vault => (teams.includes(vault) ? accountsOf(vault) : vault))
  const syncedAt = stamp([...new Set(accounts)])
  for (const team of teams) team.stamp = syncedAt
  return syncedAt
}

export function announceAccess(accounts) {
  const teamsStamp = stamp(accounts)
  for (const account of accounts) {
    account.teamsStamp = teamsStamp
    tell(account, { type: 'account:access_changed' })
  }
  return teamsStamp
}

export const announceTeam = (team, ...former) =>
  void (team.stamp = announceAccess([...accountsOf(team), ...former]))

export function requireKeyVersion(team, tekVersion) {
  if (tekVersion !== headOf(team).tekVersion) refuse(409, 'TEAM_KEY_CHANGED', 'The team has a new key.')
}

/** A team is not there for anybody who is neither in it nor invited. */
function teamOf(account, id) {
  const team = state.teams[id]
  return team && memberOf(team, account.id) ? team : notFound('team')
}

function managedBy(account, id) {
  const team = teamOf(account, id)
  return isAdmin(acceptedIn(team, account)?.role) ? team : refused('Only an owner or admin may do this.')
}

const grantOf = (keys, admin) => ({
  kind: 'grant',
  userId: keys.userId,
  signingPublicKey: keys.signingPublicKey,
  admin,
})

function requireLink(team, signer, link, change) {
  const members = membersAfter(headOf(team).members, change)
  if (follows(team.id, team.keyChain, link, { signer, members })) return
  const other = liedAbout('other-change')
  const asked = other ? grantOf(keysOf(other, signer), true) : change
  const grantee = asked.kind === 'grant' ? keysOf(state.accounts[asked.userId], signer) : {}
  refuse(409, 'KEY_LINK_REQUIRED', 'This change needs a signed link.', {
    change: asked,
    keyChain: team.keyChain,
    granteeSignedKeyList: grantee.signedKeyList,
    granteeKeyTransparency: grantee.keyTransparency,
  })
}

function list({ account }) {
  const isRolledBack = account === liedAbout('roll-back')
  const teams = Object.values(state.teams).flatMap(present => {
    const team = isRolledBack ? { ...present, ...present.beforeRemoval } : present
    const { role, wrap } = memberOf(team, account.id) ?? {}
    if (!role) return []
    const { id, keyChain, policy } = team
    if (!wrap) return { id, role, inviteStatus: 'pending' }
    return {
      id,
      role,
      inviteStatus: 'accepted',
      ...payloadOf(team),
      keyChain,
      wrap,
      policy,
    }
  })
  return { stamp: account.teamsStamp, teams }
}

function create({ body, account }) {
  const { id } = shortTexts(body, 'id')
  const members = membersAfter([], grantOf(keysOf(account, account), true))
  if (state.teams[id]) conflict('There is a team with this id already.')
  if (!follows(id, [], body.keyLink, { signer: account, members, hasNewKey: true }))
    refused("The team's first link does not verify.")
  state.teams[id] = {
    id,
    ...payloadOf(body),
    keyChain: [body.keyLink],
    members: [{ userId: account.id, role: 'owner', wrap: wrapOf(body, 1) }],
    policy: { ...defaultPolicy },
    directoryWork: [],
    deleted: {},
  }
  announceTeam(state.teams[id])
}

const setUp = person =>
  person?.keys?.signingPublicKey && person.keys.x25519PublicKey
    ? person
    : refuse(404, 'NO_SUCH_PERSON', 'Nobody with this email has set up a vault here.')

function invite({ body, account }, id) {
  const team = managedBy(account, id)
  const person = setUp(state.accounts[body.userId])
  const blob = { ...blobOf(body), inviterId: account.id }
  if (!['admin', 'maintainer', 'viewer'].includes(body.role)) refused('There is no such role.')
  if (memberOf(team, person.id)) conflict('This person is in the team already, or invited.')
  requireKeyVersion(team, body.tekVersion)
  requireLink(team, account, body.keyLink, grantOf(keysOf(person, account), isAdmin(body.role)))
  team.keyChain.push(body.keyLink)
  team.members.push({ userId: person.id, role: body.role, wrap: null, blob })
  announceTeam(team)
}

function remove({ body, account }, id, userId) {
  const team = userId === account.id ? state.teams[id] : managedBy(account, id)
  const member = team && memberOf(team, userId)
  if (!member) return
  if (member.role === 'owner') refused('The owner cannot be removed.')
  requireLink(team, account, body.keyLink, { kind: 'revoke', userId })
  team.beforeRemoval = structuredClone({ keyChain: team.keyChain, members: team.members, ...payloadOf(team) })
  team.keyChain.push(body.keyLink)
  team.members = team.members.filter(other => other !== member)
  announceTeam(team, state.accounts[userId])
}

function storeWrap({ body, account }, id) {
  const team = teamOf(account, id)
  const member = memberOf(team, account.id)
  const accepts = !member.wrap
  requireKeyVersion(team, body.tekVersion)
  member.wrap = wrapOf(body, body.tekVersion)
  if (accepts) announceTeam(team)
  else announceAccess([account])
}

function rekeyMaterial({ account }, id) {
  const team = managedBy(account, id)
  const entries = recordsOf(team).map(({ kind, record }) => ({
    kind,
    ...texts(record, 'id', 'encryptedCek', 'cekNonce'),
    ...(kind === 'fingerprint' && texts(record, 'encryptedPayload', 'payloadNonce', 'payloadAad')),
  }))
  const people = [...accountsOf(team), liedAbout('extra-member')].filter(Boolean)
  const members = people.map(person => keysOf(person, account))
  return { stamp: team.stamp, keyChain: team.keyChain, ...payloadOf(team), entries, members }
}

function rotate({ body, account }, id) {
  const team = managedBy(account, id)
  if (body.stamp !== team.stamp) conflict()
  const next = { signer: account, members: headOf(team).members, hasNewKey: true }
  if (!follows(id, team.keyChain, body.keyLink, next)) refused("The new key's link does not verify.")
  const entries = new Map(body.entries?.map(entry => [entry.id, entry]))
  const blobs = new Map(body.members?.map(member => [member.userId, member]))
  const missing = () => refused('The new key must reach every entry and every member.')

  const changes = [
    [team, payloadOf(body)],
    ...recordsOf(team).map(({ record }) => {
      const entry = entries.get(record.id) ?? missing()
      const hostnameHash = entry.hostnameHash ?? record.hostnameHash
      return [record, { ...texts(entry, 'encryptedCek', 'cekNonce'), hostnameHash }]
    }),
    ...team.members.map(member => [
      member,
      member.userId === account.id
        ? { wrap: wrapOf(body, body.keyLink.tekVersion), blob: undefined }
        : { blob: { ...blobOf(blobs.get(member.userId) ?? missing()), inviterId: account.id } },
    ]),
  ]
  for (const [target, change] of changes) Object.assign(target, change)
  team.keyChain.push(body.keyLink)
  announceTeam(team)
}

/** What is asked for and isn't so yet. */
const directoryWork = ({ account }) =>
  Object.values(state.teams)
    .filter(team => isAdmin(acceptedIn(team, account)?.role))
    .flatMap(team =>
      team.directoryWork
        .filter(
          ({ email, change }) => Boolean(memberOf(team, accountAt(email)?.id)) === (change === 'remove'),
        )
        .map(work => ({ role: 'maintainer', ...work, teamId: team.id })),
    )

export const inGoodStanding = {
  'GET /api/teams': list,
  'POST /api/teams': create,
  'GET /api/teams/directory-work': directoryWork,
  'GET /api/teams/user-public-key'({ query, account }) {
    managedBy(account, query.teamId)
    return keysOf(setUp(liedAbout('other-person') ?? accountAt(query.email)), account)
  },
  'PUT /api/teams/*'({ body, account }, id) {
    const team = managedBy(account, id)
    requireKeyVersion(team, body.tekVersion)
    announceTeam(Object.assign(team, payloadOf(body)))
  },
  'GET /api/teams/*/members': ({ account }, id) =>
    teamOf(account, id).members.map(({ userId, role, wrap }) => ({
      ...keysOf(state.accounts[userId], account),
      role,
      inviteStatus: wrap ? 'accepted' : 'pending',
    })),
  'POST /api/teams/*/members': invite,
  'POST /api/teams/*/members/*/remove': remove,
  'GET /api/teams/*/join-data'({ account }, id) {
    const team = teamOf(account, id)
    const blob = memberOf(team, account.id).blob ?? notFound('invitation')
    const inviter = keysOf(state.accounts[blob.inviterId], account)
    return { ...blobOf(blob), inviter, keyChain: team.keyChain, ...payloadOf(team) }
  },
  'PUT /api/teams/*/key': storeWrap,
  'GET /api/teams/*/rekey-material': rekeyMaterial,
  'POST /api/teams/*/rotate': rotate,
}
