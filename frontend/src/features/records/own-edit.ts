import { callCommand } from '@/bridge'

/**
 * Runs an edit by the person that can change where hosts lead. They know what they have changed, so AI agents go on using
 * the servers that were there for them before.
 */
export async function ownEdit<T>(recordId: string, edit: () => Promise<T>): Promise<T> {
  const hostIds = await callCommand('agents_hosts_through', { recordId }).catch(() => [])
  try {
    return await edit()
  } finally {
    if (hostIds.length > 0)
      await callCommand('agents_confirm_edit', { hostIds }).catch(failure =>
        console.error('[Agents] Could not note where the servers lead now:', failure),
      )
  }
}
