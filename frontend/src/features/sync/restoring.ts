// A kept copy whose entry is in another vault by now is restored there.
import { callCommand } from '@/bridge'

import { currentUserId } from '../account/store'
import { rememberingSignIns } from '../hosts/remembered-logins'
import { hostTable } from '../hosts/store'
import type { RecordTable } from '../records/kinds'
import {
  resealedFor,
  resealing,
  sealChanged,
  type Envelope,
  type SealedRow,
  type Statement,
} from '../records/records'
import { useVault } from '../records/vault-store'

export const restoringElsewhere = (table: RecordTable, copy: Envelope, present: SealedRow) =>
  table === hostTable ? restoringHost(copy, present) : restoringEntry(table, copy, present)

const storing = (table: RecordTable, present: SealedRow, sealed: Envelope) =>
  resealing(table, present.id, sealed, { cekVersion: present.cekVersion + 1 })

/** Keys and identities go whole into a team that has them now: whoever moved one there has shared its secrets. */
async function restoringEntry(table: RecordTable, copy: Envelope, present: SealedRow): Promise<Statement[]> {
  const sealed = { ...present, ...(await resealedFor(present.teamId, table, copy)) }
  if (table !== 'cache_encrypted_identity') return [storing(table, present, sealed)]
  const { sshKeyId = null } = useVault.getState().entries.get(present.id) ?? {}
  return [storing(table, present, { ...sealed, ...(await sealChanged(table, sealed, { sshKeyId })) })]
}

/**
 * The host keeps the keys, identities and jump hosts that it has now. A password that was the person's own isn't given
 * to the vault to which the host was moved: it is remembered on this device.
 */
async function restoringHost(copy: Envelope, present: SealedRow): Promise<Statement[]> {
  const id = crypto.randomUUID()
  const opened = { id, teamId: null, personalWorkspaceId: currentUserId() }
  const copied = await callCommand('host_load', {
    encryptedHost: { ...opened, ...(await resealedFor(null, hostTable, copy, { newEntryId: id })) },
  })
  try {
    const { metadata, password } = await callCommand('host_get_data', {
      hostId: present.id,
      includePassword: true,
    })
    const { authType, passwordLength, jumpHostIds = null } = metadata
    const here = { id: present.id, authType, passwordLength, jumpHostIds: jumpHostIds ?? [] }
    const { sshKeyId = null, fido2KeyId = null, identityId = null } = metadata
    const isOwn = !copy.teamId && present.teamId !== null
    const takesPassword = !isOwn && copied.authType === 'password'
    const signIn = { authType, password: password ?? null, sshKeyId, fido2KeyId, identityId }
    const sealed = await resealedFor(present.teamId, hostTable, copy, {
      dropHostCredentials: takesPassword ? [] : ['password', 'key', 'identity'],
    })
    const changed = await sealChanged(
      hostTable,
      { ...present, ...sealed },
      { jumpHostIds, ...(!takesPassword && signIn) },
    )
    return [
      storing(hostTable, present, { ...present, ...changed }),
      ...(isOwn
        ? (await rememberingSignIns([[copied, { ...copied, ...here }]])).flatMap(
            ({ statements }) => statements,
          )
        : []),
    ]
  } finally {
    await callCommand('host_unload', { hostId: id })
  }
}
