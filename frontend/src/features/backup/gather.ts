// Collects the rows that go into a backup. They stay sealed: the back end opens them.
import type { BackupEntryInput } from '@/bridge/commands.gen'

import { useWorkspaceStore } from '../account/server-stores'
import { rememberedLogins } from '../hosts/remembered-logins'
import { kinds, recordTables } from '../records/kinds'
import { pickSealed, requireAccount, snapshot, type SealedRow } from '../records/records'
import { isInScope, type BackupScope } from './counts'
import { teamsToBackUp } from './teams'

type Row = SealedRow & { kind: string }

/** Fails when a table can't be read: a part of the vault would make a backup that looks whole. */
export async function gather(userId: string, scope: BackupScope) {
  const { teams } = scope === 'all' ? await teamsToBackUp(userId) : { teams: [] }
  requireAccount(userId, 'gathering a backup')
  const stored = await snapshot(
    recordTables,
    teams.map(({ id }) => id),
  )
  const permitted = stored
    .flatMap((rows, i) => rows.map((row): Row => ({ ...row, kind: kinds[recordTables[i]!].type })))
    .filter(({ teamId }) => !teamId || teams.some(team => team.id === teamId))
  // Fingerprints lie in no workspace, so all are handed over, and the back end keeps those of the workspace's hosts.
  const isChosen = (row: Row) =>
    isInScope(row, scope, userId) || (scope === 'workspace' && row.kind === 'fingerprint')
  const rows = withFolders(permitted.filter(isChosen), permitted)
  const hostOverrides = await overridesOf(rows)
  requireAccount(userId, 'gathering a backup')

  return {
    entries: rows.map(entryOf),
    workspaces: useWorkspaceStore
      .getState()
      .workspaces.flatMap(({ id, name, isDefault }) => (isDefault ? [] : { id, name })),
    teams: teams.map(({ id, name, policy }) => ({
      id,
      name,
      personalMinRole: policy!.egressToPersonalMinRole,
    })),
    hostOverrides,
    fingerprintsOfHostsOnly: scope === 'workspace',
  }
}

/** The chosen rows, and the folders on the way up from each of them. */
function withFolders(chosen: Row[], all: Row[]): Row[] {
  const folders = new Map(all.flatMap(row => (row.kind === 'folder' ? [[row.id, row] as const] : [])))
  const taken = new Set(chosen)
  for (const row of chosen) {
    let id = row.folderId ?? row.folder
    for (let folder; id && (folder = folders.get(id)); id = folder.parentId) {
      folders.delete(id) // each is taken once, so the walk also ends where two folders lie in each other
      taken.add(folder)
    }
  }
  return [...taken]
}

/** How the account signs in to the teams' hosts. */
async function overridesOf(rows: Row[]) {
  const teamHosts = rows.filter(({ kind, teamId }) => kind === 'host' && teamId)
  if (teamHosts.length === 0) return []
  const logins = await rememberedLogins()
  return teamHosts.flatMap(({ id: hostId }) => {
    const identityId = logins.get(hostId)
    return identityId ? { hostId, identityId } : []
  })
}

const entryOf = (row: Row): BackupEntryInput => ({
  id: row.id,
  kind: row.kind,
  favorite: Boolean(row.favorite),
  folder: row.folder,
  folderId: row.folderId,
  sortOrder: row.sortOrder,
  parentId: row.parentId,
  personalWorkspaceId: row.personalWorkspaceId,
  teamId: row.teamId,
  ...pickSealed(row),
})
