// Small facts about accounts, kept as texts in the encrypted cache.
import { callCommand } from '@/bridge'

const run = (sql: string, ...params: string[]) =>
  callCommand('cache_execute_sql', { sql, params, method: 'run' })

const insert = 'INSERT INTO cache_metadata (key, value) VALUES (?1, ?2) ON CONFLICT(key) DO'

export const writeMetadata = (key: string, value: string) =>
  run(`${insert} UPDATE SET value = excluded.value`, key, value)

export const writeMetadataOnce = (key: string, value: string) => run(`${insert} NOTHING`, key, value)

export const deleteMetadata = (key: string) => run('DELETE FROM cache_metadata WHERE key = ?1', key)

/** All facts whose key begins with the prefix. */
export async function listMetadata(prefix: string): Promise<{ key: string; value: string }[]> {
  const sql = 'SELECT key, value FROM cache_metadata WHERE key >= ?1 AND key < ?2'
  const { rows } = await callCommand('cache_execute_sql', {
    sql,
    params: [prefix, `${prefix}\uffff`],
    method: 'all',
  })
  return rows as { key: string; value: string }[]
}

export const readMetadata = async (key: string) =>
  (await listMetadata(key)).find(row => row.key === key)?.value
