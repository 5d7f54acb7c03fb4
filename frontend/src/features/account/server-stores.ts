import { create } from 'zustand'

export { useServerStore, type AccountKind } from '../server/store'

export interface Workspace {
  id: string
  name: string
  /** The workspace that every account has. Its id is the account's. */
  isDefault: boolean
}

export const useWorkspaceStore = create(() => ({
  workspaces: [] as Workspace[],
  currentPersonalWorkspaceId: null as string | null,
}))
