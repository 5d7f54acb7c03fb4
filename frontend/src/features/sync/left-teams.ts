import { statement } from '../records/records'

/** Deletes the keys of lost teams under which no change and no copy is sealed any more. */
export const forgettingLeftTeams = (userId: string) =>
  statement(
    `DELETE FROM cache_team_keys WHERE "cacheOwnerUserId" = ?1 AND "inviteStatus" = 'left' AND "teamId" NOT IN (${[
      'sync_queue',
      'sync_quarantine',
      'dead_letter_queue',
    ]
      .map(
        queue =>
          `SELECT coalesce(json_extract("payload", '$.teamId'), '') FROM ${queue} WHERE "cacheOwnerUserId" = ?1`,
      )
      .join(' UNION ')})`,
    userId,
  )
