// What a server would have to say. While every account is a local one, the answers are constant.
import { create } from 'zustand'

export type AccountKind = 'local' | 'server'

export const useServerStore = create(() => ({
  /** Of the account that is open. */
  accountKind: 'local' as AccountKind,
  isApiReachable: async () => false,
}))

export const useTeamStore = create(() => ({
  teams: [],
  loadTeams: async () => {},
}))

export const useSyncStore = create(() => ({
  /** True when it has brought the account's data from the server. */
  initializeSync: async () => false,
  completeCacheBootstrap: () => {},
}))
