import type { Commands } from '@/bridge'

import { useAccount } from './store'
import { wrongPassword } from './vaults'

export type AccountSecret = Commands['vault_backup_export']['args']['input']['account']

/** What proves to the back end that the open account's owner is asking. Null for an account without a password. */
export async function accountSecret(password: string | null): Promise<AccountSecret> {
  const server = useAccount.getState().account?.server
  if (!server) return { kind: 'local', password }
  const { deriveExportKeyOpaque } = await import('../server/auth')
  const exportKey = await deriveExportKeyOpaque(server.email, password ?? '').catch(
    wrongPassword('Your account password is incorrect.'),
  )
  return { kind: 'cloud', exportKey }
}
