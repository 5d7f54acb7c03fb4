import { create } from 'zustand'

/** How far the opening of the vault has come, from 0 to 100. */
export const useLoadingStore = create(() => ({
  progress: 0,
  statusText: 'Loading…',
  /** The vault was made a moment ago, so nobody is welcomed back to it. */
  isNew: false,
}))

export const expectNewVault = () => useLoadingStore.setState({ progress: 0, isNew: true })

const stages = {
  startOfflineRestore: [12, 'Restoring session…'],
  startCacheInit: [25, 'Initializing database…'],
  startCredentialCheck: [40, 'Verifying credentials…'],
  startEncryption: [45, 'Unlocking vault…'],
  startServerCheck: [50, 'Checking server status…'],
  startVaultCheck: [55, 'Verifying vault status…'],
  startVaultDecrypt: [60, 'Decrypting vault key…'],
  startSetupCheck: [70, 'Checking encryption setup…'],
  startSync: [72, 'Syncing data…'],
  startLoadingTeams: [75, 'Loading teams…'],
  startLoadingVault: [85, 'Loading credentials…'],
  startLoadingHosts: [90, 'Loading hosts…'],
  startLoadingFingerprints: [96, 'Loading fingerprints…'],
  completeEncryption: [100, 'Welcome back!'],
} as const

export function reach(stage: keyof typeof stages) {
  const [progress, statusText] = stages[stage]
  useLoadingStore.setState(before => {
    const isNew = before.isNew && before.progress < 100
    return { progress, isNew, statusText: isNew && progress === 100 ? 'Welcome!' : statusText }
  })
}

export const phases = ['Session', 'Vault', 'Hosts']

/** How many of the phases are done, and what goes on. */
export function phaseOf(progress: number, isNew = false) {
  if (progress >= 100) return { done: 3, label: isNew ? 'Welcome' : 'Welcome back' }
  if (progress >= 75) return { done: 2, label: 'Loading your hosts' }
  if (progress >= 25) return { done: 1, label: 'Unlocking your vault' }
  return { done: 0, label: 'Restoring your session' }
}
