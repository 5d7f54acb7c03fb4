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

/** What is known of a host without its secrets. */
export interface Host {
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
  jumpHostIds?: string[]
  portForwards?: PortForward[]
  os?: DetectedOs
  passwordLength?: number
  createdAt: number
  folderId: string | null
  favorite: boolean
  sortOrder: number
  lastUsedAt: number | null
}

export interface Folder {
  id: string
  name: string
  parentId: string | null
  favorite: boolean
  sortOrder: number
}

/** A record that doesn't open; it never hides the others. */
export interface Unreadable {
  id: string
  reason: string
}
