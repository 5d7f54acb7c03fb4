// Changes of members that an organization's directory asks for. They are made only where the user of this device has allowed it.
import { callCommand } from '@/bridge'

import { readMetadata } from '../account/metadata'
import { teamOf } from '../account/team-store'
import type { SyncRun } from '../sync/run'
import type { PersonKeys } from '../transparency/own-keys'
import { invite, removeMember } from './actions'
import { readRole } from './cache'
import { teamPath } from './invitations'
import { teamsOf } from './loading'
import { useTeamDetails, type DirectoryWork } from './store'

export async function runDirectoryTeamWork(run: SyncRun): Promise<void> {
  const asked = await run.ask<DirectoryWork[]>('/api/teams/directory-work')
  if (asked.length > 0) await teamsOf(run).loadTeams()
  const waiting = []
  const failures: unknown[] = []
  for (const work of asked.filter(({ teamId }) => teamOf(teamId))) {
    if (await readMetadata(`team_directory_fill_approved:${run.userId}:${work.teamId}`))
      await carryOut(run, work).catch(failure => failures.push(failure))
    else waiting.push(work)
  }
  run.check()
  useTeamDetails.setState({ directoryWork: waiting })
  for (const failure of failures) throw failure
}

async function carryOut(run: SyncRun, { teamId, email, change, role }: DirectoryWork) {
  if (change === 'add') return invite(run, teamId, email, readRole(role))
  const member = (await run.ask<PersonKeys[]>(teamPath(teamId, '/members'))).find(
    person => person.email === email,
  )
  if (change === 'remove' && member) await removeMember(run, teamId, member.userId)
}

export async function allowDirectory(run: SyncRun, teamId: string): Promise<void> {
  await callCommand('tm_approve_directory_fill', { teamId, expectedUserId: run.userId })
  await runDirectoryTeamWork(run)
}
