import type { Unopened } from '../records/opening'
import type { Origin } from '../records/shared'

export type SignIn = 'password' | 'publicKey' | 'identity' | 'fido2Key' | 'none'

export interface PortForward {
  kind: 'local'
  id: string
  name?: string
  localPort: number
  targetHost: string
  targetPort: number
}

export interface DetectedOs {
  id: string
  name?: string
  version?: string
}

/** Where a host stands and when it was used. None of it is sealed. */
export interface Place {
  folderId: string | null
  favorite: boolean
  sortOrder: number
  lastUsedAt: number | null
}

/** What is known of a host without its secrets. */
export interface Host extends Place, Origin {
  id: string
  name: string
  host: string
  port: number
  username: string
  authType: SignIn
  sshKeyId?: string
  identityId?: string
  fido2KeyId?: string
  tags?: string[]
  otherTags?: string[]
  jumpHostIds?: string[]
  portForwards: PortForward[]
  /** What else stands in the record's list of forwards. Another program may have written it, so it stays. */
  otherForwards: unknown[]
  icon?: string
  os?: DetectedOs
  passwordLength?: number
  /** A digest of the host's address, port, user and sign-in: it changes when any of them does. */
  loginDigest: string
  createdAt: number
}

/** What a host's record holds. */
export interface HostPayload {
  name: string
  host: string
  port: number
  username: string
  authType: SignIn
  password?: string | null
  sshKeyId?: string | null
  identityId?: string | null
  fido2KeyId?: string | null
  tags?: string[] | null
  notes?: string | null
  jumpHostIds?: string[] | null
  portForwards?: unknown[] | null
  os?: DetectedOs | null
}

export interface Folder extends Origin {
  id: string
  name: string
  parentId: string | null
  favorite: boolean
  sortOrder: number
}

export interface Unreadable extends Unopened {
  kind: 'host' | 'folder'
}
