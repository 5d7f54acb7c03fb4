// What a person should know before entries go to another vault, in whole sentences.
import { byName, listed } from '@/ui/words'

import { canCopyFrom, teamOf, vaultName } from '../account/team-store'
import { kindOf, type Entry } from '../records/vault-store'
import type { Host } from '../hosts/types'
import type { CopySet } from './copy-set'
import type { Known } from './known'
import type { Wish } from './plan'
import { signInOf } from './dependencies'
import { idOf, isEntry, nameOf, vaultOf, type Stored } from './stored'
import { membersOf, whoLoses } from './words'

export interface Facts {
  /** All that will be new in the other vault, and what can't come along. */
  copies: Pick<CopySet, 'going' | 'withoutRoute' | 'withoutSignIn'>
  /** What the old vault no longer has. */
  leaving: readonly Stored[]
  /** Entries that are copied and not moved, since others that stay behind need them. */
  stillNeeded: readonly Stored[]
  /** The keys and identities of hosts that leave a team, and that the team keeps. */
  left: readonly Stored[]
  /** The other vault has them already. */
  present: readonly Stored[]
  /** The same, but they get the sign-in that they lack there. */
  completed: readonly Stored[]
  sharedByOthers: readonly Stored[]
  /** The names of the chosen folders in which something can't be read. */
  unreadableIn: readonly string[]
}

/**
 * Whether the host signs in with a security key: one that its record or its identity names, or one that this device
 * remembers for it.
 */
function usesSecurityKey(host: Host, known: Known): boolean {
  const signIn = signInOf(host, known) ?? known.entries.get(known.logins.get(host.id) ?? '')
  return signIn !== undefined && isSecurityKey(signIn, known)
}

/** Whether the entry is a security key, or an identity that holds one. */
const isSecurityKey = (entry: Entry, known: Known) =>
  [entry, signInOf(entry, known)].some(entry => entry && kindOf(entry) === 'security-key')

type Either = (one: string, many: string) => string

/** A sentence about these records, if there are any. `either` picks the word for one record or for several. */
function about(records: readonly Stored[], sentence: (names: string, either: Either) => string): string[] {
  const names = listed(records.map(nameOf).sort(byName), 4)
  return names ? [sentence(names, (one, many) => (records.length === 1 ? one : many))] : []
}

export function remarksOn(wish: Wish, known: Known, facts: Facts): string[] {
  const there = vaultName(wish.to)
  return [
    ...whoLosesAccess(wish, known, facts),
    ...whatIsLacking(wish, known, facts),
    ...about(
      facts.present,
      (names, either) =>
        `${names} ${either('is', 'are')} in ${there} already and ${either('stays', 'stay')} as before.`,
    ),
    ...about(
      facts.completed,
      (names, either) =>
        `${names} ${either('is', 'are')} in ${there} already and ${either('gets its', 'get their')} sign-in.`,
    ),
    ...about(
      facts.stillNeeded,
      (names, either) =>
        `${names} ${either('is', 'are')} copied, since other entries here still need ${either('it', 'them')}.`,
    ),
    ...about(
      facts.sharedByOthers,
      (names, either) =>
        `${names} ${either('stays', 'stay')}, since somebody else shares ${either('it', 'them')} with you.`,
    ),
    ...(facts.unreadableIn.length > 0
      ? [`What can't be read in ${listed(facts.unreadableIn, 4)} stays there.`]
      : []),
  ]
}

function whoLosesAccess({ to }: Wish, known: Known, { copies, leaving, left }: Facts): string[] {
  const target = teamOf(to)
  const staysThere = target?.policy && !canCopyFrom(target)
  const membersThere = to ? membersOf(to) : undefined
  const losses = Map.groupBy(
    leaving.flatMap(record =>
      (known.recipients.get(idOf(record)) ?? [])
        .filter(({ userId }) => !membersThere?.has(userId ?? ''))
        .map(({ email }) => ({ email, record })),
    ),
    ({ email }) => email,
  )
  return [
    ...about(
      staysThere ? leaving : [],
      names => `You can't take ${copies.going.size === 1 ? 'it' : names} out of ${target?.name} again.`,
    ),
    ...[...losses].flatMap(([email, lost]) =>
      about(
        lost.map(({ record }) => record),
        names => `${email} loses access to ${names}.`,
      ),
    ),
    ...[...Map.groupBy(leaving, vaultOf)].flatMap(([vault, lost]) => {
      const losing = vault && whoLoses(vault, to)
      return losing ? about(lost, names => `${losing} loses access to ${names}.`) : []
    }),
    ...[...Map.groupBy(left, vaultOf)].flatMap(([vault, kept]) =>
      about(
        kept,
        (names, either) =>
          `${names} ${either('stays', 'stay')} in ${vaultName(vault)}. Delete ${either('it', 'them')} there if nobody else may have ${either('it', 'them')}.`,
      ),
    ),
  ]
}

function whatIsLacking({ to, withSignIn }: Wish, known: Known, { copies }: Facts): string[] {
  const there = vaultName(to)
  const going = [...copies.going.keys()]
  const isHost = (record: Stored) => !isEntry(record)
  const withoutSignIn = [...copies.withoutSignIn]
  const wantsSecurityKeys = teamOf(to)?.policy?.hardwareKeysOnly
  return [
    ...about(
      [...copies.withoutRoute],
      names => `${names} can't be reached there, since a jump host can't come along.`,
    ),
    ...about(
      withoutSignIn.filter(isHost),
      (names, either) =>
        `${names} will ask for a login there, since ${either('its', 'their')} key or identity can't come along.`,
    ),
    ...about(
      withoutSignIn.filter(isEntry),
      (names, either) =>
        `${names} ${either('goes without its key, which', 'go without their keys, which')} can't come along.`,
    ),
    ...about(
      going.filter(
        record => wantsSecurityKeys && !isEntry(record) && !(withSignIn && usesSecurityKey(record, known)),
      ),
      names => `${there} takes security keys only, and ${names} can't be used there without one.`,
    ),
    // Keys that come along with hosts aren't named again: the sentence above is about their hosts.
    ...about(
      going.filter(
        record =>
          wantsSecurityKeys && going.every(isEntry) && isEntry(record) && !isSecurityKey(record, known),
      ),
      names => `${there} takes security keys only, so ${names} can't be used there.`,
    ),
    ...about(
      going.filter(record => isEntry(record) && kindOf(record) === 'security-key'),
      names => `${names} can be used only by whoever holds that security key.`,
    ),
  ]
}
