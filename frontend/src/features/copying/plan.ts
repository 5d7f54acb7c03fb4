// What copying or moving entries to another vault will do, worked out from what the window knows. It changes nothing.
import type { RecordTable } from '../records/kinds'
import type { Vault } from './rights'

export interface Wish {
  /** Of hosts, folders, keys and identities alike. */
  ids: readonly string[]
  isMove: boolean
  to: Vault
  /** The folder there. */
  folderId: string | null
  /** With passwords, keys and identities. Without them everybody is asked when connecting. */
  withSignIn: boolean
}

export interface PlannedEntry {
  table: RecordTable
  id: string
  /** The same id for one that moves. */
  newId: string
  name: string
  /** Nobody chose it: a chosen entry needs it there. */
  comesAlong: boolean
}

export interface Plan {
  wish: Wish
  /** Why none of it may happen. */
  refusal?: string
  /** Keys, identities, folders with the outer ones first, then hosts. */
  entries: readonly PlannedEntry[]
  /** The ids that the entries will have there, also of those that are there already. */
  newIds: ReadonlyMap<string, string>
  /** Whole sentences for the person, the weightiest first: what stays, what is there already, who loses access. */
  remarks: readonly string[]
}

export function planCopy(_wish: Wish): Promise<Plan> {
  throw new Error('to come')
}
