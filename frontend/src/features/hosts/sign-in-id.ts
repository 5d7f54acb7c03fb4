import type { Host } from './types'

/** The id of the key or identity with which the host's record signs in. */
export const signInIdOf = (host: Pick<Host, 'authType' | 'sshKeyId' | 'identityId' | 'fido2KeyId'>) =>
  ({
    none: undefined,
    password: undefined,
    publicKey: host.sshKeyId,
    identity: host.identityId,
    fido2Key: host.fido2KeyId,
  })[host.authType]
