import { useEffect, useState } from 'react'

import { callCommand } from '@/bridge'

import { useWorkspaceStore } from '../account/server-stores'
import { canCopyFrom, useTeamStore, type Team } from '../account/team-store'
import { recordTables } from '../records/kinds'
import { query } from '../records/records'

/** What a backup can hold. The back end refuses more. */
const mostEntries = 10_000

const counting = recordTables
  .map(table => `SELECT "teamId", COUNT(*) AS "size" FROM ${table} WHERE "cacheOwnerUserId" = ?1 GROUP BY 1`)
  .join(' UNION ALL ')

/**
 * The teams whose entries go into a backup of everything. The person's own entries always do: if there are too many,
 * the largest teams are left out until the rest fits.
 */
export async function teamsToBackUp(userId: string): Promise<{ teams: Team[]; tooLarge: Team[] }> {
  const copyable = await copyableTeams()
  if (copyable.length === 0) return { teams: [], tooLarge: [] }
  const counts = await query<{ teamId: string | null; size: number }>(counting, [userId])
  const sizeOf = (vault: string | null) =>
    counts.reduce((sum, { teamId, size }) => (teamId === vault ? sum + size : sum), 0)
  const bySize = copyable.toSorted((a, b) => sizeOf(a.id) - sizeOf(b.id))
  let room = mostEntries - useWorkspaceStore.getState().workspaces.length - sizeOf(null)
  const fitting = new Set(bySize.filter(({ id }) => (room -= sizeOf(id)) >= 0))
  return {
    teams: copyable.filter(team => fitting.has(team)),
    tooLarge: copyable.filter(team => !fitting.has(team)),
  }
}

async function copyableTeams(): Promise<Team[]> {
  const copyable: Team[] = []
  for (const team of useTeamStore.getState().teams.filter(canCopyFrom))
    if (await callCommand('tm_is_team_loaded', { teamId: team.id })) copyable.push(team)
    else console.warn(`[Backup] The entries of team ${team.id} are left out: its key is not loaded`)
  return copyable
}

/** The names of the teams that are left out of backups for their size. */
export function useTooLargeTeams(userId: string | undefined): string[] {
  const [names, setNames] = useState<string[]>([])
  const teams = useTeamStore(({ teams }) => teams)
  useEffect(() => {
    if (userId)
      void teamsToBackUp(userId).then(
        ({ tooLarge }) => setNames(tooLarge.map(({ name }) => name)),
        failure => console.warn('[Backup] Could not measure the teams:', failure),
      )
  }, [userId, teams])
  return names
}
