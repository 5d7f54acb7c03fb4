// What the main window knows of teams beside their keys.
import { create } from 'zustand'

import type { Role } from '../account/team-store'
import type { KeyChain } from './chain'

export interface Invitation {
  teamId: string
  inviter: string
  /** The team's name. It is missing when the invitation could not be opened: `failure` then says why. */
  name?: string
  failure?: string
}

export interface DirectoryWork {
  teamId: string
  email: string
  change: 'add' | 'remove'
  role: Role
}

export const useTeamDetails = create(() => ({
  /** The key chain that was verified last, by the team's id. */
  chains: {} as Readonly<Record<string, KeyChain>>,
  /** Why the team's key could not be replaced at the last try, by the team's id. */
  rotationFailures: {} as Readonly<Record<string, string | undefined>>,
  invitations: [] as readonly Invitation[],
  /** How many others there are. They aren't read before some of these are answered. */
  moreInvitations: 0,
  /**
   * Changes of members that an organization's directory asks for, and that wait for the person to allow them on this
   * device.
   */
  directoryWork: [] as readonly DirectoryWork[],
}))
