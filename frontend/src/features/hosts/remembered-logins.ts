// The identities that somebody has remembered for hosts. Only this device knows of them, also for a team's hosts.
import { callCommand } from '@/bridge'

import { currentUserId } from '../account/store'
import {
  batch,
  overridesTable,
  query,
  removingOverrides,
  statement,
  type Statement,
} from '../records/records'
import { useVault } from '../records/vault-store'
import { useHosts } from './store'
import type { Host } from './types'

interface Row {
  hostId: string
  identityId: string
  /** Missing in rows of older versions. */
  addressHash: string | null
  /** It was chosen although the host had a login: that one had been refused. */
  beforeStored: number
}

/** Its record has no login, so that somebody is asked. */
export const needsLogin = ({ authType, passwordLength }: Host) =>
  authType === 'none' || (authType === 'password' && !passwordLength)

/** For what a login was remembered, without telling it to whoever reads the rows of a locked vault. */
const addressHash = ({ username, host, port }: Host) =>
  callCommand('fingerprint_hostname_hash', {
    hostname: `${username}@${host}`,
    port,
    expectedUserId: currentUserId(),
  })

async function serves(host: Host, { identityId, addressHash: hash, beforeStored }: Row): Promise<boolean> {
  if (!useVault.getState().entries.has(identityId) || !(beforeStored || needsLogin(host))) return false
  return !hash || hash === (await addressHash(host))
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

/** The same for all hosts, by their ids. */
export async function rememberedLogins(): Promise<Map<string, string>> {
  const { hosts } = useHosts.getState()
  const rows = await query<Row>(`SELECT * FROM ${overridesTable} WHERE "cacheOwnerUserId" = ?1`, [
    currentUserId(),
  ])
  const logins = new Map<string, string>()
  for (const row of rows) {
    const host = hosts.get(row.hostId)
    if (host && (await serves(host, row))) logins.set(row.hostId, row.identityId)
  }
  return logins
}

export const remembering = async (host: Host, identityId: string): Promise<Statement> =>
  statement(
    `INSERT INTO ${overridesTable} ("cacheOwnerUserId", "hostId", "source", "identityId", "addressHash", "beforeStored", "updatedAt") VALUES (?1, ?2, 'device', ?3, ?4, ?5, ?6) ON CONFLICT("cacheOwnerUserId", "hostId", "source") DO UPDATE SET "identityId" = excluded."identityId", "addressHash" = excluded."addressHash", "beforeStored" = excluded."beforeStored", "updatedAt" = excluded."updatedAt"`,
    currentUserId(),
    host.id,
    identityId,
    await addressHash(host),
    Number(!needsLogin(host)),
    Date.now(),
  )

export const rememberLogin = async (host: Host, identityId: string) =>
  batch([await remembering(host, identityId)])

export const forgetRememberedLogin = (hostId: string) => batch([removingOverrides('hostId', hostId)])
