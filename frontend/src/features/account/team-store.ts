// The account's teams as every window knows them, and which vault the lists show: the personal one or a team's.
import { create } from 'zustand'

import { callCommand } from '@/bridge'
import type { LimitsArgument } from '@/bridge/commands.gen'

/** From the lowest up. */
export const roles = ['viewer', 'maintainer', 'admin', 'owner'] as const
export type Role = (typeof roles)[number]

export interface Policy {
  sessionLogs: boolean
  hardwareKeysOnly: boolean
  agents: { limits?: LimitsArgument | null } | null
  /** The lowest role that may copy the team's entries out of the team. */
  egressToPersonalMinRole: Role
}

export interface Team {
  id: string
  /** As it is shown: where names look alike, a number tells them apart. */
  name: string
  givenName: string
  /** The same for names that look alike. */
  look?: string
  role: Role
  /** Nothing is allowed while it isn't known. */
  policy?: Policy
  /** Why this device does not believe what the server last said of the team. */
  refusal?: string
}

type TeamId = string | null | undefined

export const useTeamStore = create(() => ({
  teams: [] as readonly Team[],
  /** Null for the personal vault. */
  currentTeamId: null as string | null,
}))

export const forgetTeams = () => useTeamStore.setState(useTeamStore.getInitialState())

export const teamOf = (id: TeamId) => useTeamStore.getState().teams.find(team => team.id === id)

export const personalName = 'Personal'

/** A vault is a team's id, or null for one's own. */
export const vaultName = (vault: string | null) =>
  vault ? (teamOf(vault)?.name ?? 'this team') : personalName

export const isAtLeast = (role: Role, least: Role) => roles.indexOf(role) >= roles.indexOf(least)

/** The `teamId` of entries that the person with the id `ownerId` shares with this account. */
export const sharedBy = (ownerId: string) => `shared:${ownerId}`

export const isShared = (teamId: TeamId) => teamId?.startsWith(sharedBy('')) ?? false

/** What others share with the account stands in its personal vault. */
export const liesInVault = (teamId: TeamId, vault: string | null) =>
  (teamId && !isShared(teamId) ? teamId : null) === vault

/**
 * The records that belong to the vault itself. Those that other people share with the account are left out, since these
 * people can take them back.
 */
export const ownOf = <T extends { teamId?: string | null }>(records: Iterable<T>, teamId: string | null) =>
  [...records].filter(record => (record.teamId ?? null) === teamId)

/**
 * Whether a record may use another one that it names. A team's record may use only records of the same team. The back
 * end insists on that too when it connects: a teammate could write the id of somebody's personal password into the
 * record.
 */
export const mayUse = (record: { teamId?: TeamId }, named: { teamId?: TeamId }) =>
  !record.teamId || named.teamId === record.teamId

export const canWrite = (teamId: TeamId) => !teamId || (teamOf(teamId)?.role ?? 'viewer') !== 'viewer'

/** Whether this device may lack the team's present key. Others can then still read the entries that it can't. */
export const mayLackKey = (teamId: TeamId) => teamOf(teamId)?.refusal !== undefined

/** Whether an entry that can't be read may be deleted. */
export const canDiscard = (teamId: TeamId) => canWrite(teamId) && !mayLackKey(teamId)

/** The vault that the lists show. */
export function useCurrentVault() {
  const teamId = useTeamStore(({ currentTeamId }) => currentTeamId)
  return { teamId, isWritable: useTeamStore(({ currentTeamId }) => canWrite(currentTeamId)) }
}

/** A notice can lead back to a team that the account has lost meanwhile: then the personal vault shows. */
export function chooseTeam(userId: string, vault: string | null) {
  const teamId = teamOf(vault) ? vault : null
  if (teamId === useTeamStore.getState().currentTeamId) return
  useTeamStore.setState({ currentTeamId: teamId })
  callCommand('cache_store_local_user_state', { userId, lastTeamId: teamId }).catch(failure =>
    console.warn('[Teams] Could not keep the choice of the team:', failure),
  )
}

export const canCopyFrom = ({ role, policy }: Team) =>
  policy !== undefined && isAtLeast(role, policy.egressToPersonalMinRole)

/** The ids of the teams whose policy meets the condition, sorted. */
export const teamIdsWhere = (holds: (policy: Policy | undefined) => unknown) =>
  useTeamStore
    .getState()
    .teams.flatMap(({ id, policy }) => (holds(policy) ? id : []))
    .sort()
