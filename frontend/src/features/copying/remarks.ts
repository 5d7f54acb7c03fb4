// What a person should know before entries go to another vault, in whole sentences.
import { byName, listed } from '@/ui/words'

import { teamOf, vaultName } from '../account/team-store'
import { kindOf } from '../records/vault-store'
import type { Known } from './known'
import type { Wish } from './plan'
import { idOf, isEntry, nameOf, vaultOf, type Stored } from './stored'
import { memberCountOf } from './words'

export interface Facts {
  /** All that will be new there. */
  there: readonly Stored[]
  moving: readonly Stored[]
  /** They were to move, and others that stay need them. */
  stillNeeded: readonly Stored[]
  /** The other vault has them already. */
  present: readonly Stored[]
  sharedByOthers: readonly Stored[]
  /** Their jump host can't come along. */
  withoutRoute: readonly Stored[]
  /** Their key or identity can't come along. */
  withoutSignIn: readonly Stored[]
  /** The names of the chosen folders in which something can't be read. */
  unreadableIn: readonly string[]
}

export function remarksOn({ to, isMove, withSignIn }: Wish, { recipients }: Known, facts: Facts): string[] {
  const there = vaultName(to)
  const remarks: string[] = []
  /** With the words for one and for several. */
  const say = (
    records: readonly Stored[],
    sentence: (names: string, either: (one: string, many: string) => string) => string,
  ) => {
    const names = listed(records.map(nameOf).sort(byName), 4)
    if (names) remarks.push(sentence(names, (one, many) => (records.length === 1 ? one : many)))
  }

  const losses = Map.groupBy(
    facts.moving.flatMap(record => (recipients.get(idOf(record)) ?? []).map(email => ({ email, record }))),
    ({ email }) => email,
  )
  for (const [email, lost] of losses)
    say(
      lost.map(({ record }) => record),
      names => `${email} loses access to ${names}.`,
    )
  for (const [vault, lost] of Map.groupBy(facts.moving, vaultOf))
    if (vault && memberCountOf(vault) !== 1)
      say(lost, names => `Everybody else in ${vaultName(vault)} loses access to ${names}.`)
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
  if (isMove && !withSignIn)
    say(
      facts.there.filter(record => !isEntry(record) && record.authType === 'fido2Key'),
      names => `You need another login for ${names}: a security key can't be remembered for yourself.`,
    )
  if (teamOf(to)?.policy?.hardwareKeysOnly)
    say(
      facts.there.filter(record => !isEntry(record) && !(withSignIn && record.authType === 'fido2Key')),
      names => `${there} takes security keys only, and ${names} can't be used there without one.`,
    )
  say(
    facts.there.filter(record => isEntry(record) && kindOf(record) === 'security-key'),
    names => `${names} can be used only by whoever holds that security key.`,
  )
  say(
    facts.present,
    (names, either) =>
      `${names} ${either('is', 'are')} in ${there} already and ${either('stays', 'stay')} as before.`,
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
