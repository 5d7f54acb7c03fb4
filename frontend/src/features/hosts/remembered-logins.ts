// The identities that somebody has remembered for hosts. Only this device knows of them, also for a team's hosts.
import { callCommand } from '@/bridge'
import type { HostLogin, TypedLogin } from '@/bridge/commands.gen'

import { currentUserId } from '../account/store'
import { announceRecords } from '../records/changes'
import {
  batch,
  eachOf,
  inserting,
  overridesTable,
  query,
  removingOverrides,
  sealNew,
  statement,
  type Statement,
} from '../records/records'
import { kindOf, usableEntry, useVault } from '../records/vault-store'
import { addressesTo, destinationText } from './route'
import { signInIdOf } from './sign-in-id'
import { useHosts } from './store'
import type { Host, Place } from './types'

interface Row {
  hostId: string
  identityId: string
  /** Missing in rows of older versions. */
  addressHash: string | null
  /** 1 when somebody chose this login because the host had refused the one in its record. */
  beforeStored: number
}

type Credentials = Pick<Host, 'authType' | 'passwordLength' | 'sshKeyId' | 'identityId' | 'fido2KeyId'>

/**
 * Whether the host's record has no login, so that somebody is asked for one. A host that was restored from a backup can
 * say "identity" and name none.
 */
export const needsLogin = (host: Credentials) =>
  !(host.authType === 'password' ? host.passwordLength : signInIdOf(host))

// By the hosts' objects, of which each change makes a new one.
const hashes = new WeakMap<object, { address: string; hash: string }>()

/**
 * A hash of the user and the address for which somebody gave a login and, after a space, one of the way there through
 * jump hosts. Whoever reads the rows of a locked vault learns nothing from it. The user is the record's: the hosts page
 * gives a host the user of its identity.
 */
export async function addressHash(host: SignsIn): Promise<string> {
  const { hosts } = useHosts.getState()
  const { username } = hosts.get(host.id) ?? host
  const way = destinationText(addressesTo(host, hosts).slice(0, -1))
  const parts = [`${username}@${host.host}`, way].filter(Boolean)
  const address = parts.join(' ')
  const known = hashes.get(host)
  if (known?.address === address) return known.hash
  const hashOf = (hostname: string) =>
    callCommand('fingerprint_hostname_hash', { hostname, port: host.port, expectedUserId: currentUserId() })
  const hash = (await Promise.all(parts.map(hashOf))).join(' ')
  hashes.set(host, { address, hash })
  return hash
}

/**
 * Whether a login that was remembered for one address serves the host at another. Behind another jump host, a team's host
 * can be a teammate's machine. That of one's own host goes along, since it was approved for the server's key: before a
 * machine with another key gets it, the person is asked.
 */
function isSameServer({ teamId }: Host, given: string, here: string): boolean {
  const compared = (hash: string) => (teamId ? hash : hash.split(' ')[0])
  return compared(given) === compared(here)
}

/**
 * What people have typed for these hosts, as long as the way there is the same. It was approved for no key, so by another
 * way it could go to another machine with the same address.
 */
export async function typedLogins(hosts: readonly Host[]): Promise<TypedLogin[]> {
  const logins = await callCommand('vm_list_logins')
  const ofHost = async (host: Host) => {
    const typed = logins.filter(({ hostId }) => hostId === host.id)
    const here = typed.length > 0 && (await addressHash(host))
    return typed.filter(({ addressHash }) => addressHash === here)
  }
  return (await eachOf(hosts, 8, ofHost)).flat()
}

/**
 * The identity that was made for just this team's host, by its address: whoever moves a host to a team without its
 * sign-in has that left at home, and on their other devices nothing else tells.
 */
export async function likelyIdentity(host: Host): Promise<string | undefined> {
  const made = [...useVault.getState().entries.values()].filter(
    entry => !entry.teamId && kindOf(entry) === 'identity' && entry.madeFor,
  )
  if (!host.teamId || made.length === 0) return undefined
  const here = await addressHash(host)
  return made.filter(({ madeFor }) => madeFor === here).sort((a, b) => b.createdAt - a.createdAt)[0]?.entryId
}

async function serves(host: Host, { identityId, addressHash: hash, beforeStored }: Row): Promise<boolean> {
  if (!useVault.getState().entries.has(identityId) || !(beforeStored || needsLogin(host))) return false
  return !hash || isSameServer(host, hash, await addressHash(host))
}

/** The identity that signs in to the host in place of what its record says. */
export async function rememberedLogin(host: Host): Promise<string | undefined> {
  const [row] = await query<Row>(
    `SELECT * FROM ${overridesTable} WHERE "cacheOwnerUserId" = ?1 AND "hostId" = ?2`,
    [currentUserId(), host.id],
  )
  if (!row || !(await serves(host, row))) return undefined
  if (!row.addressHash) await rememberLogin(host, row.identityId)
  return row.identityId
}

/** The remembered logins of all hosts, by the hosts' ids. */
export async function rememberedLogins(): Promise<Map<string, string>> {
  const { hosts } = useHosts.getState()
  const rows = await query<Row>(`SELECT * FROM ${overridesTable} WHERE "cacheOwnerUserId" = ?1`, [
    currentUserId(),
  ])
  const logins = await eachOf(rows, 8, async (row): Promise<[string, string][]> => {
    const host = hosts.get(row.hostId)
    return host && (await serves(host, row)) ? [[row.hostId, row.identityId]] : []
  })
  return new Map(logins.flat())
}

type SignsIn = Omit<Host, keyof Place | 'portForwards' | 'otherForwards'>

export const remembering = async (host: SignsIn, identityId: string): Promise<Statement> =>
  statement(
    `INSERT INTO ${overridesTable} ("cacheOwnerUserId", "hostId", "source", "identityId", "addressHash", "beforeStored", "updatedAt") VALUES (?1, ?2, 'device', ?3, ?4, ?5, ?6) ON CONFLICT("cacheOwnerUserId", "hostId", "source") DO UPDATE SET "identityId" = excluded."identityId", "addressHash" = excluded."addressHash", "beforeStored" = excluded."beforeStored", "updatedAt" = excluded."updatedAt"`,
    currentUserId(),
    host.id,
    identityId,
    await addressHash(host),
    Number(!needsLogin(host)),
    Date.now(),
  )

const identityTable = 'cache_encrypted_identity'

/**
 * Turns the sign-in in the record of `from` into a login that this device remembers for `to`, which may be the same
 * host in another vault. The server has had this login before, so nobody is asked whether it may get it.
 */
export async function rememberingSignIns(
  hosts: readonly (readonly [from: SignsIn, to: SignsIn])[],
): Promise<{ hostId: string; statements: Statement[] }[]> {
  const kept = (await eachOf(hosts, 8, ([from, to]) => rememberingSignIn(from, to))).flat()
  await approveLogins(kept.map(({ login }) => login))
  return kept.map(({ login: { hostId }, statements }) => ({ hostId, statements }))
}

/** What approveLogins() takes. The host that has had the login may just be copied under another id. */
export const loginOf = (
  { id, host, port }: Pick<Host, 'id' | 'host' | 'port'>,
  hostId: string,
  identityId: string,
): HostLogin => ({ hostId, identityId, hostname: host, port, ...(id !== hostId && { originalId: id }) })

/** Lets identities sign in to hosts that have had the same logins before. */
export async function approveLogins(logins: HostLogin[]): Promise<void> {
  if (logins.length > 0)
    await callCommand('host_approve_logins', { logins }).catch(failure =>
      console.warn('[Hosts] It will be asked whether servers may have their logins:', failure),
    )
}

async function rememberingSignIn(host: SignsIn, target: SignsIn) {
  const { name, username, authType } = host
  if (needsLogin(host)) return []
  const namedId = signInIdOf(host)
  if (host.teamId && authType !== 'password' && !usableEntry(host, namedId)) return []
  const remember = async (identityId: string, storing: Statement[] = []) => ({
    login: loginOf(host, target.id, identityId),
    statements: [...storing, await remembering(target, identityId)],
  })
  if (authType === 'identity') return namedId ? [await remember(namedId)] : []
  const { password } = await callCommand('host_get_data', { hostId: host.id, includePassword: true })
  const id = crypto.randomUUID()
  const sealed = await sealNew(null, identityTable, id, {
    type: 'identity',
    label: `${username}@${name}`,
    username,
    madeFor: await addressHash(target),
    ...(authType === 'password' ? { password } : { sshKeyId: namedId }),
  })
  return [await remember(id, [inserting(identityTable, id, sealed, { teamId: null })])]
}

export async function rememberLogin(host: Host, identityId: string): Promise<void> {
  await batch([await remembering(host, identityId)])
  announceRecords('host', [host.id])
}

/** Forgets what signs in to the host in place of what its record says, whether it is remembered or was typed for now. */
export async function forgetLogins(hostId: string): Promise<void> {
  await callCommand('vm_forget_login', { hostId })
  await batch([removingOverrides('hostId', hostId)])
  announceRecords('host', [hostId])
}
