// The kept copies of a team that the account has lost can't be opened any more. So what they and the team are called is
// noted while the team's key is still there. The notes are sealed like folders, whose content is a name.
import { teamOf, vaultName } from '../account/team-store'
import { readMetadata } from '../account/metadata'
import { eachOf, query, seal, storingMetadata, type Sealed, type Statement } from '../records/records'
import { inspect, nameOf, type KeptCopy } from './kept-copies'
import type { SyncRun } from './run'

const keyOf = ({ userId }: SyncRun, teamId: string) => `lost_team_names:${userId}:${teamId}`

const ofTeam = `"cacheOwnerUserId" = ?1 AND json_extract("payload", '$.teamId') = ?2`

/** Called before the team's key is dropped. Changes that still wait for the server become kept copies then. */
export async function notingNames(run: SyncRun, teamId: string): Promise<Statement[]> {
  const copies = await query<KeptCopy>(
    ['sync_queue', 'dead_letter_queue', 'sync_quarantine']
      .map(table => `SELECT "entityType", "entityId", "payload" FROM ${table} WHERE ${ofTeam}`)
      .join(' UNION ALL '),
    [run.userId, teamId],
  )
  if (copies.length === 0) return []
  const names = new Map([[teamId, vaultName(teamId)]])
  await eachOf(copies, 8, async copy => {
    const name = await inspect(copy).then(nameOf, () => undefined)
    if (name !== undefined) names.set(copy.entityId, name)
  })
  const notes = await eachOf([...names], 8, async ([id, name]) => [
    id,
    await seal(id, { name, createdAt: Date.now(), schemaVersion: 1 }),
  ])
  return [storingMetadata(keyOf(run, teamId), JSON.stringify(Object.fromEntries(notes)))]
}

/** What a copy and its team were called, if the account has lost that team. */
export async function lostNames(run: SyncRun, copy: KeptCopy) {
  const { teamId }: { teamId?: string | null } = JSON.parse(copy.payload)
  if (!teamId || teamOf(teamId)) return undefined
  const text = await readMetadata(keyOf(run, teamId))
  const notes: Record<string, Sealed> = text ? JSON.parse(text) : {}
  const read = async (id: string) => {
    const payload = JSON.stringify({ id, userId: run.userId, personalWorkspaceId: run.userId, ...notes[id] })
    return notes[id] && inspect({ entityType: 'folder', entityId: id, payload }).then(nameOf)
  }
  return { name: await read(copy.entityId), team: (await read(teamId)) ?? vaultName(teamId) }
}
