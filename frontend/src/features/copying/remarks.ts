// What a person should know before entries go to another vault, in whole sentences.
import { byName, listed } from '@/ui/words'

import { teamOf, vaultName } from '../account/team-store'
import { kindOf, type Entry } from '../records/vault-store'
import type { Host } from '../hosts/types'
import type { Known } from './known'
import type { Wish } from './plan'
import { signInOf } from './dependencies'
import { idOf, isEntry, nameOf, vaultOf, type Stored } from './stored'
import { membersOf, whoLoses } from './words'

export interface Facts {
  /** All that will be new in the other vault. */
  there: readonly Stored[]
  moving: readonly Stored[]
  /** Entries that are copied and not moved, since others that stay behind need them. */
  stillNeeded: readonly Stored[]
  /** The other vault has them already. */
  present: readonly Stored[]
  /** The ids in the other vault. */
  newIds: ReadonlyMap<string, string>
  sharedByOthers: readonly Stored[]
  /** Their jump host can't come along. */
  withoutRoute: readonly Stored[]
  /** Their key or identity can't come along. */
  withoutSignIn: readonly Stored[]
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

export function remarksOn({ to, withSignIn }: Wish, known: Known, facts: Facts): string[] {
  const there = vaultName(to)
  const remarks: string[] = []
  /** Adds a sentence about these records. `either` picks the word for one record or for several. */
  const say = (
    records: readonly Stored[],
    sentence: (names: string, either: (one: string, many: string) => string) => string,
    nameIn = nameOf,
  ) => {
    const names = listed(records.map(nameIn).sort(byName), 4)
    if (names) remarks.push(sentence(names, (one, many) => (records.length === 1 ? one : many)))
  }

  const membersThere = to ? membersOf(to) : undefined
  const losses = Map.groupBy(
    facts.moving.flatMap(record =>
      (known.recipients.get(idOf(record)) ?? [])
        .filter(({ userId }) => !membersThere?.has(userId ?? ''))
        .map(({ email }) => ({ email, record })),
    ),
    ({ email }) => email,
  )
  for (const [email, lost] of losses)
    say(
      lost.map(({ record }) => record),
      names => `${email} loses access to ${names}.`,
    )
  for (const [vault, lost] of Map.groupBy(facts.moving, vaultOf)) {
    const losing = vault && whoLoses(vault, to)
    if (losing) say(lost, names => `${losing} loses access to ${names}.`)
  }
  say(facts.withoutRoute, names => `${names} can't be reached there, since a jump host can't come along.`)
  const [lackingKey, lackingSignIn] = [isEntry, (record: Stored) => !isEntry(record)].map(isMeant =>
    facts.withoutSignIn.filter(isMeant),
  )
  say(
    lackingSignIn!,
    (names, either) =>
      `${names} will ask for a login there, since ${either('its', 'their')} key or identity can't come along.`,
  )
  say(
    lackingKey!,
    (names, either) =>
      `${names} ${either('goes without its key, which', 'go without their keys, which')} can't come along.`,
  )
  if (teamOf(to)?.policy?.hardwareKeysOnly)
    say(
      facts.there.filter(record => !isEntry(record) && !(withSignIn && usesSecurityKey(record, known))),
      names => `${there} takes security keys only, and ${names} can't be used there without one.`,
    )
  // Keys that come along with hosts aren't named again: the sentence above is about their hosts.
  if (teamOf(to)?.policy?.hardwareKeysOnly && facts.there.every(isEntry))
    say(
      facts.there.filter(record => isEntry(record) && !isSecurityKey(record, known)),
      names => `${there} takes security keys only, so ${names} can't be used there.`,
    )
  say(
    facts.there.filter(record => isEntry(record) && kindOf(record) === 'security-key'),
    names => `${names} can be used only by whoever holds that security key.`,
  )
  /** What is there already may have another name, under which the person finds it. */
  const nameThere = (record: Stored) => {
    const id = facts.newIds.get(idOf(record)) ?? ''
    const name = nameOf(known.hosts.get(id) ?? known.entries.get(id) ?? record)
    return name === nameOf(record) ? name : `${nameOf(record)} (called ${name} there)`
  }
  say(
    facts.present,
    (names, either) =>
      `${names} ${either('is', 'are')} in ${there} already and ${either('stays', 'stay')} as before.`,
    nameThere,
  )
  say(
    facts.stillNeeded,
    (names, either) =>
      `${names} ${either('is', 'are')} copied, since other entries here still need ${either('it', 'them')}.`,
  )
  say(
    facts.sharedByOthers,
    (names, either) =>
      `${names} ${either('stays', 'stay')}, since somebody else shares ${either('it', 'them')} with you.`,
  )
  if (facts.unreadableIn.length > 0)
    remarks.push(`What can't be read in ${listed(facts.unreadableIn, 4)} stays there.`)
  return remarks
}
