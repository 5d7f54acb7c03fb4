// What no real server has: the mailbox, the administrator's switches, backups, and lies.
import { publish, trust } from '../log/log.mjs'
import { notFound } from '../refusal.mjs'
import { endSessions, issueTicket, sessionsOf } from '../sessions.mjs'
import { keyListData, keyListMessage, newPrivateKey, publicKeyOf, signed } from '../signatures.mjs'
import { tell } from '../sockets.mjs'
import { accountAt, normalEmail, state } from '../state.mjs'
import { announceAccess, announceTeam } from './teams.mjs'

const actions = new Map([
  ['end-sessions', account => endSessions(account)],
  ['lose-sessions', account => sessionsOf(account).forEach(({ token }) => void delete state.sessions[token])],
  ['require-terms', account => void (account.termsDue = true)],
  ['require-second-factor', account => void (account.hasSecondFactor = true)],
  [
    'sign-in-link',
    ({ id }) => ({ url: `velith://auth/callback?code=${issueTicket('link', { userId: id })}` }),
  ],
])

const liesWithFalseKeys = ['swap-key', 'swap-key-in-log', 'broken-promise']
const liesAboutAnAccount = [
  ...liesWithFalseKeys,
  'roll-back',
  'extra-member',
  'other-change',
  'other-person',
  'old-share-list',
]

/** Keys that the account never had, in a list that they have signed well. */
function falseKeys(account) {
  const signingKey = newPrivateKey()
  const keys = {
    signingPublicKey: publicKeyOf(signingKey),
    x25519PublicKey: publicKeyOf(newPrivateKey('x25519')),
  }
  const data = keyListData(account.id, keys, Math.floor(Date.now() / 1000))
  return { ...keys, signedKeyList: { data, signature: signed(signingKey, keyListMessage(data)) } }
}

function tellLie({ body: { lie, email } }) {
  if (![...liesAboutAnAccount, 'silent-log', 'none'].includes(lie)) notFound('lie')
  const account = liesAboutAnAccount.includes(lie) && (accountAt(email) ?? notFound('account'))
  state.lie = { lie, email, keys: liesWithFalseKeys.includes(lie) ? falseKeys(account) : undefined }
  if (lie === 'swap-key-in-log') publish(account.id, state.lie.keys.signedKeyList)
  const everybody = Object.values(state.accounts)
  announceAccess(everybody)
  for (const account of everybody) tell(account, { type: 'account:shares_changed' })
}

function setTeam({ body: { teamId, policy, directoryWork } }) {
  const team = state.teams[teamId] ?? notFound('team')
  Object.assign(team.policy, policy)
  team.directoryWork = directoryWork ?? team.directoryWork
  announceTeam(team)
  if (directoryWork?.length)
    for (const { userId } of team.members)
      tell(state.accounts[userId], { type: 'org:team_assignments_pending' })
}

/** What people have. Their sessions go on when it is set back, as if they had signed in again. */
const backedUp = ['accounts', 'records', 'teams', 'shares', 'sharedEntries']
let backup

function restoreBackup() {
  const tables = JSON.parse(backup)
  for (const name of backedUp) state[name] = Object.assign(Object.create(null), tables[name])
}

export const open = {
  'GET /test/mail': ({ query }) =>
    state.mail.filter(({ to }) => to === normalEmail(query.to)).map(({ type, code }) => ({ type, code })),
  'POST /test/account': ({ body }) =>
    (actions.get(body.action) ?? notFound('action'))(accountAt(body.email) ?? notFound('account')),
  'GET /test/trust': () => trust() ?? notFound('log'),
  'POST /test/team': setTeam,
  'POST /test/lie': tellLie,
  'POST /test/backup': () => void (backup = JSON.stringify(state)),
  'POST /test/restore': restoreBackup,
}
