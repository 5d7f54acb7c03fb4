import { callCommand, errorText, type Commands } from '@/bridge'
import { listOf, record, text } from '@/bridge/readers'

import { readMetadata } from '../account/metadata'
import type { Role } from '../account/team-store'
import { eachOf, storingMetadata } from '../records/records'
import type { SyncRun } from '../sync/run'
import { noteEmails, prepareKeys, withNames, type PersonKeys } from '../transparency/own-keys'
import { namesKey, readRole } from './cache'
import { headOf, lists, type KeyChain } from './chain'
import { teamPath } from './invitations'

export type SafetyNumber = Commands['km_safety_numbers']['answer'][number]

interface Named extends Pick<PersonKeys, 'userId' | 'email' | 'name'> {
  role: string
  inviteStatus: string
}

/** What the server says of a member. */
type ServedMember = Named & Partial<PersonKeys>

const readMembers = (answer: unknown) =>
  (listOf(record<Pick<ServedMember, 'userId'>>({ userId: text }))(answer) ?? []) as ServedMember[]

export interface Member {
  userId: string
  role: Role
  served?: ServedMember
  safety?: SafetyNumber
}

export const emailOf = ({ userId, served }: Member) => served?.email || userId

/** The head of the key chain says who is in the team and who may change the members. The server only adds names. */
function membersIn(chain: KeyChain, served: ServedMember[]): Member[] {
  return headOf(chain).members.map(({ userId, admin }) => {
    const named = served.find(person => person.userId === userId)
    const role = readRole(named?.role ?? 'maintainer')
    const fitting: Role[] = admin ? ['admin', 'owner'] : ['maintainer', 'viewer']
    return { userId, role: fitting.includes(role) ? role : fitting[0]!, served: named }
  })
}

const requestFor = ({ userId, served }: Member) => ({
  userId,
  signedKeyList: served?.signedKeyList,
  keyTransparency: served?.keyTransparency,
})

export async function loadMembers(run: SyncRun, teamId: string, chain: KeyChain): Promise<Member[]> {
  const served = readMembers(await run.ask(teamPath(teamId, '/members')))
    .filter(({ userId }) => lists(headOf(chain), userId))
    .map(withNames)
  await noteEmails(run, served)
  const names = served.map(({ userId, email, name, role, inviteStatus }): Named => {
    return { userId, email, name, role, inviteStatus }
  })
  await run.write([storingMetadata(namesKey(run.userId, teamId), JSON.stringify(names))])
  const members = membersIn(chain, served)
  const fault = await prepareKeys(run).then(() => undefined, errorText)
  return eachOf(members, 8, async member =>
    member.userId === run.userId
      ? member
      : { ...member, safety: judged(await safetyNumber(run, member, fault), chain) },
  )
}

/** Each number is asked for by itself: the back end refuses a whole request when one person's keys can't be read. */
async function safetyNumber({ userId }: SyncRun, member: Member, fault?: string): Promise<SafetyNumber> {
  try {
    if (fault !== undefined) throw fault
    const [number] = await callCommand('km_safety_numbers', { userId, people: [requestFor(member)] })
    return number!
  } catch (failure) {
    return { state: 'refused', userId: member.userId, reason: errorText(failure) }
  }
}

/**
 * A safety number is refused if it is of other keys than the team's chain has for the person: it would vouch for
 * somebody else.
 */
function judged(number: SafetyNumber, chain: KeyChain): SafetyNumber {
  const listed = headOf(chain).members.find(({ userId }) => userId === number.userId)
  if (number.state !== 'ready' || number.status === 'changed') return number
  if (number.signingKey === listed?.signingPublicKey) return number
  const reason = 'The server hands out other keys for this person than those that the team knows them by.'
  return { state: 'refused', userId: number.userId, reason }
}

/** The members when the server can't be asked, with the names that it gave them last. */
export const membersOffline = async ({ userId }: SyncRun, teamId: string, chain: KeyChain) =>
  membersIn(chain, JSON.parse((await readMetadata(namesKey(userId, teamId))) ?? '[]'))

export const markVerified = ({ userId }: SyncRun, member: Member, safetyNumber: string) =>
  callCommand('km_safety_number_verify', { userId, person: requestFor(member), safetyNumber })

export const removeVerification = ({ userId }: SyncRun, member: Member) =>
  callCommand('km_safety_number_clear', { userId, person: member.userId })
