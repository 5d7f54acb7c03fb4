// What a device keeps of a team, so that it opens without the server.
import type { LimitsArgument, OwnKeyWrap } from '@/bridge/commands.gen'

import { listMetadata } from '../account/metadata'
import { roles, type Policy, type Role } from '../account/team-store'
import { recordTables } from '../records/kinds'
import { query, statement, storingMetadata } from '../records/records'
import { forgettingLeftTeams } from '../sync/left-teams'
import type { KeyChain } from './chain'

export interface StoredTeam {
  id: string
  role: Role
  wrap: OwnKeyWrap
  encryptedPayload: string
  payloadNonce: string
  keyChain: KeyChain
  policy: Policy | undefined
}

const chainKey = (userId: string, teamId: string) => `team_chain:${userId}:${teamId}`
const policyKey = (userId: string, teamId: string) => `team_policy:${userId}:${teamId}`
/** How the server has named the members, for when it doesn't answer. */
export const namesKey = (userId: string, teamId: string) => `team_names:${userId}:${teamId}`

export const readRole = (role: unknown): Role =>
  roles.find(known => known === String(role).toLowerCase()) ?? 'viewer'

const commandLevels: unknown[] = ['ask', 'allowlist', 'full'] satisfies LimitsArgument['commands'][]
const fileLevels: unknown[] = ['none', 'read', 'readWrite'] satisfies LimitsArgument['files'][]

/** Limits that can't be read allow no agents. Sent on, they would make the back end refuse every team's policy. */
function readAgents(agents: unknown): Policy['agents'] {
  if (typeof agents !== 'object' || agents === null) return null
  const { limits } = agents as { limits?: LimitsArgument | null }
  if (limits === undefined || limits === null) return { limits: null }
  const { commands, files, filesAsRoot } = limits
  return commandLevels.includes(commands) && fileLevels.includes(files)
    ? { limits: { commands, files, filesAsRoot: filesAsRoot === true } }
    : null
}

/** A setting of the policy that can't be read counts as the strictest one. */
export function readPolicy(served: unknown): Policy | undefined {
  if (typeof served !== 'object' || served === null) return undefined
  const { sessionLogs, hardwareKeysOnly, agents, egressToPersonalMinRole } = served as Partial<Policy>
  return {
    sessionLogs: sessionLogs === true,
    hardwareKeysOnly: hardwareKeysOnly !== false,
    agents: readAgents(agents),
    egressToPersonalMinRole: roles.find(role => role === egressToPersonalMinRole) ?? 'owner',
  }
}

/** `withLeft` adds the teams that the account has lost and whose key is still kept (`removingTeam`). */
export async function readStoredTeams(userId: string, withLeft = false): Promise<StoredTeam[]> {
  type Row = OwnKeyWrap &
    Pick<StoredTeam, 'encryptedPayload' | 'payloadNonce'> & { teamId: string; role: string }
  const rows = await query<Row>(
    `SELECT * FROM cache_team_keys WHERE "cacheOwnerUserId" = ?1 AND (?2 OR "inviteStatus" <> 'left')`,
    [userId, Number(withLeft)],
  )
  if (rows.length === 0) return []
  const metadata = (
    await Promise.all([chainKey, policyKey].map(keyOf => listMetadata(keyOf(userId, ''))))
  ).flat()
  const stored = (key: string) => JSON.parse(metadata.find(row => row.key === key)?.value ?? 'null')
  return rows.map(({ teamId, role, encryptedTek, tekNonce, tekVersion, encryptedPayload, payloadNonce }) => ({
    id: teamId,
    role: readRole(role),
    wrap: { encryptedTek, tekNonce, tekVersion },
    encryptedPayload,
    payloadNonce,
    keyChain: stored(chainKey(userId, teamId)) ?? [],
    policy: readPolicy(stored(policyKey(userId, teamId))),
  }))
}

export const storingChain = (userId: string, teamId: string, chain: KeyChain) =>
  storingMetadata(chainKey(userId, teamId), JSON.stringify(chain))

const ofTeam = `"cacheOwnerUserId" = ?1 AND "teamId" = ?2`

export const storingTeam = (
  userId: string,
  { id, role, wrap, encryptedPayload, payloadNonce, keyChain, policy }: StoredTeam,
) => [
  statement(`DELETE FROM cache_team_keys WHERE ${ofTeam}`, userId, id),
  statement(
    `INSERT INTO cache_team_keys ("cacheOwnerUserId", "teamId", "role", "encryptedTek", "tekNonce", "tekVersion", "encryptedPayload", "payloadNonce", "updatedAt")
     VALUES (?1, ?2, ?3, ?4, ?5, ?6, ?7, ?8, ?9)`,
    ...[
      userId,
      id,
      role,
      wrap.encryptedTek,
      wrap.tekNonce,
      wrap.tekVersion,
      encryptedPayload,
      payloadNonce,
      Date.now(),
    ],
  ),
  storingChain(userId, id, keyChain),
  storingMetadata(policyKey(userId, id), JSON.stringify(policy ?? null)),
]

/**
 * Removes a team from this device. The pin of its chain stays. Queued changes stay too: the server will refuse them,
 * and then the person finds them among the kept copies. Only queued host keys and copies of other entries are deleted,
 * since they hold nothing that somebody has typed. What stays needs the team's key once the person is invited again.
 */
export const removingTeam = (userId: string, id: string) => [
  ...recordTables.map(table => statement(`DELETE FROM ${table} WHERE ${ofTeam}`, userId, id)),
  ...['sync_queue', 'dead_letter_queue'].map(queue =>
    statement(
      `DELETE FROM ${queue} WHERE "cacheOwnerUserId" = ?1 AND ("source" LIKE 'copy:%' OR "entityType" = 'fingerprint') AND json_extract("payload", '$.teamId') = ?2`,
      ...[userId, id],
    ),
  ),
  statement(
    'DELETE FROM cache_metadata WHERE "key" IN (?1, ?2, ?3)',
    ...[chainKey, policyKey, namesKey].map(keyOf => keyOf(userId, id)),
  ),
  statement(`UPDATE cache_team_keys SET "inviteStatus" = 'left' WHERE ${ofTeam}`, userId, id),
  forgettingLeftTeams(userId),
]
