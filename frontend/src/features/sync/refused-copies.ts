// Copies that were made in another vault and that the server refuses. No other device would ever get them.
import { toast } from '@/ui/notices'
import { listed } from '@/ui/words'

import { vaultName } from '../account/team-store'
import { tableOf } from '../records/kinds'
import { eachOf, findAnywhere, query, statement } from '../records/records'
import { removingLoginsOfCopies } from './followers'
import { namesOf } from './kept-copies'
import type { SyncRun } from './run'
import type { Queued } from './waiting'

interface Refused extends Queued {
  original: string
  lastError: string
}

/** Called after a snapshot. Nobody needs a refused copy that was never changed and whose original is still there. */
export async function dropRefusedCopies(run: SyncRun) {
  const refused = await query<Refused>(
    `SELECT *, substr("source", 6) AS "original" FROM dead_letter_queue
     WHERE "cacheOwnerUserId" = ?1 AND "operation" = 'put' AND "source" LIKE 'copy:%'`,
    [run.userId],
  )
  if (refused.length === 0) return
  const ids = refused.flatMap(({ entityId, original }) => [entityId, original])
  const rows = await findAnywhere(ids)
  const present = new Map(rows.map(row => [row.id, row]))
  const isNamed = ({ entityType }: Refused) => entityType !== 'folder' && entityType !== 'fingerprint'
  const spare = refused.filter(copy => {
    const row = present.get(copy.entityId)
    return row && row.createdAt === row.updatedAt && (present.has(copy.original) || !isNamed(copy))
  })
  const outcomes = Map.groupBy(spare.filter(isNamed), ({ payload, lastError }) =>
    JSON.stringify([vaultName(JSON.parse(payload).teamId), lastError]),
  )
  const notices = await eachOf([...outcomes], 1, async ([outcome, copies]) => {
    const names = await namesOf(copies)
    const [vault, description]: string[] = JSON.parse(outcome)
    return [`${listed(names)} ${names.length === 1 ? 'was' : 'were'} not copied to ${vault}`, description]
  })
  const hostIds = spare.flatMap(({ entityType, entityId }) => (entityType === 'host' ? entityId : []))
  await run.write([
    ...(await removingLoginsOfCopies(run, hostIds)),
    ...spare.flatMap(({ id, entityId, entityType }) => [
      statement(
        `DELETE FROM ${tableOf(entityType)} WHERE "cacheOwnerUserId" = ?1 AND "id" = ?2`,
        run.userId,
        entityId,
      ),
      statement('DELETE FROM dead_letter_queue WHERE "id" = ?1', id),
    ]),
  ])
  for (const [title, description] of notices) toast.warning(title!, { description, duration: 15_000 })
}
