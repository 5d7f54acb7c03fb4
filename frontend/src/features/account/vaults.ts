import { callCommand, errorText } from '@/bridge'
import { toast } from '@/ui/notices'

import { changeSetting, useSettingsStore } from '../settings/settings-store'
import { changeAccount, type Account } from './store'

/** Opens what velith keeps on this device. Nothing else works before. */
export async function openDevice(): Promise<void> {
  const status: unknown = JSON.parse(await callCommand('cache_init_device'))
  if (status === 'degraded') throw new Error("velith can't open its data on this device.")
  if (status === 'recovered_from_reset')
    toast.warning('velith could not read all of its data on this device and kept the old file aside.', {
      id: 'recovered-from-reset',
      description: 'Entries that existed only here may be missing.',
      duration: Infinity,
    })
}

export async function listAccounts(): Promise<Account[]> {
  const vaults = await callCommand('local_vault_list')
  return vaults.map(({ userId, displayName, hasPassword, recoveryConfirmed }) => ({
    userId,
    displayName: displayName ?? '',
    hasPassword,
    recoveryConfirmed,
  }))
}

/** For an account without a password. */
export async function opensWithDevice(account: Account): Promise<boolean> {
  try {
    await unlock(account, null)
    return true
  } catch (failure) {
    console.error('[LocalAccount] The vault did not open on this device:', failure)
    return false
  }
}

export const unlock = ({ userId }: Account, password: string | null) =>
  callCommand('km_local_vault_unlock', { input: { userId, password } })

/** A handler that says a wrong password in these words, and passes on every other failure. */
export const wrongPassword = (text: string) => (failure: unknown) => {
  throw errorText(failure).includes('Wrong password') ? new Error(text) : failure
}

/** Without it the next start doesn't find the vault. */
export const activate = ({ userId }: Pick<Account, 'userId'>) =>
  callCommand('cache_set_active_user_verified', { userId })

const deviceIsFull = 'This device already holds two accounts. Delete one of them in its settings first.'

export async function createAccount(name: string, password: string | null) {
  const input = { password, displayName: name.trim() || null }
  const { userId, recoveryKeyMnemonic } = await callCommand('km_local_vault_create', { input }).catch(
    failure => {
      const text = errorText(failure)
      throw new Error(
        text.includes('account_limit_reached') ? deviceIsFull : text || 'The account could not be created.',
      )
    },
  )
  // The account exists, and its words come only once. The guard tries again and says what is wrong.
  await activate({ userId }).catch(failure =>
    console.error('[LocalAccount] Could not activate the account:', failure),
  )
  return { userId, words: recoveryKeyMnemonic.split(' ') }
}

/** False when it failed: the account works all the same, and its settings say that the key isn't saved. */
export async function confirmRecovery(userId: string): Promise<boolean> {
  try {
    await callCommand('km_local_vault_confirm_recovery', { userId })
    changeAccount(userId, { recoveryConfirmed: true })
    return true
  } catch (failure) {
    console.error('[LocalAccount] Could not confirm the recovery key:', failure)
    return false
  }
}

export const autoUnlocks = (userId: string) => useSettingsStore.getState().autoUnlockByUser[userId] === true

export const autoUnlockText =
  "Keep this account's key in the device's secure keychain, so its vault opens without the password when velith starts."

export async function setAutoUnlock(userId: string, on: boolean): Promise<void> {
  if (on) {
    const session = await callCommand('sek_store_session', { userId })
    await callCommand('cache_store_remembered_session', { userId, ...session, createdAt: Date.now() })
  } else {
    await callCommand('sek_disable_auto_unlock', { userId })
    await callCommand('cache_delete_remembered_session', { userId })
  }
  const { autoUnlockByUser } = useSettingsStore.getState()
  if (autoUnlocks(userId) !== on)
    await changeSetting('autoUnlockByUser', { ...autoUnlockByUser, [userId]: on })
}

/** After a vault was opened with its password. It is open either way. */
export const rememberAutoUnlock = (userId: string, on: boolean) =>
  setAutoUnlock(userId, on).catch(failure => {
    console.error('[LocalAccount] Could not set auto-unlock:', failure)
    const wanted = on ? 'on' : 'off'
    toast.error(`Auto-unlock is not turned ${wanted}`, {
      description: `You can turn it ${wanted} in Settings › Security.`,
    })
  })
