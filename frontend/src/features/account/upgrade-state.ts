// What a half-done move of a local vault to a server leaves for the next try.
import { toast } from '@/ui/notices'

import { openSettingsAt } from '../settings/dialog-store'
import { deleteMetadata, listMetadata, readMetadata } from './metadata'

export const upgradeKeys = (userId: string, origin = '') => ({
  token: `local_upgrade_token:${userId}:${origin}`,
  email: `local_upgrade_email:${userId}:${origin}`,
  /**
   * Set once the server may have the vault's recovery key. Until the move is finished, no new recovery key can be made
   * here, since the server would keep the old one.
   */
  recovery: `local_upgrade_recovery:${userId}`,
})

export const hasHandedOverRecoveryKey = async (userId: string) =>
  (await readMetadata(upgradeKeys(userId).recovery)) !== undefined

export const finishUpgradeFirst =
  'Finish turning this account into a cloud account first: the server already has its recovery key'

async function storedKeys(userId: string) {
  const keys = (await listMetadata('local_upgrade_')).map(({ key }) => key)
  return keys.filter(key => key.split(':')[1] === userId)
}

export const hasBegunUpgrade = async (userId: string) => (await storedKeys(userId)).length > 0

export async function forgetUpgrade(userId: string): Promise<void> {
  for (const key of await storedKeys(userId)) await deleteMetadata(key)
}

export const tellEntriesStayed = () =>
  toast.info('Your entries are still only on this device', {
    id: 'entries-stayed',
    description: 'Turn on "Sync my entries" to have them on your other devices.',
    duration: Infinity,
    action: { label: 'Sync settings', onClick: () => void openSettingsAt('sync') },
  })
