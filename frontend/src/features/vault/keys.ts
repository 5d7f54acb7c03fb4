// Generates, imports and exports SSH keys.
import { callCommand, download } from '@/bridge'
import { reportFailure, toast } from '@/ui/notices'

import type { KeyPayload } from '../records/vault-store'

export type KeyMaterial = Omit<KeyPayload, 'label'>

/** No plain object: whoever wrote the record may have called the type "__proto__", and every object has that. */
const typeNames = new Map([
  ['ed25519', 'Ed25519'],
  ['rsa', 'RSA'],
  ['ecdsa', 'ECDSA'],
  ['sk-ed25519', 'Ed25519-SK'],
  ['sk-ecdsa', 'ECDSA-SK'],
])

export const keyTypeName = (keyType = '') => typeNames.get(keyType.toLowerCase()) ?? keyType

export async function generatedKey(
  keyType: string,
  comment: string,
  passphrase: string,
): Promise<KeyMaterial> {
  const key = await callCommand('ssh_generate_keypair', {
    keyType,
    comment: comment.trim() || null,
    passphrase: passphrase || null,
  })
  return { ...key, comment: key.comment || undefined, passphrase: passphrase || undefined }
}

/** A key from a file brings the certificate that lies beside it, if that is one for this key. */
export async function importedKey(content: string, passphrase: string, path?: string): Promise<KeyMaterial> {
  const key = await callCommand('ssh_import_key', { content, passphrase: passphrase || null })
  return {
    keyType: key.key_type,
    privateKey: key.private_key,
    publicKey: key.public_key,
    fingerprint: key.fingerprint,
    passphrase: passphrase || undefined,
    comment: key.comment ?? undefined,
    originalPrivateKey: key.original_private_key ?? undefined,
    originalFormat: key.original_format ?? undefined,
    certificate: path && (await certificateBeside(path, key.public_key)),
  }
}

async function certificateBeside(keyFilePath: string, publicKey: string): Promise<string | undefined> {
  try {
    const found = await callCommand('ssh_check_companion_certificate', { keyFilePath })
    if (!found) return undefined
    const { matchesKey } = await callCommand('ssh_validate_certificate', {
      certificate: found.content,
      publicKey,
    })
    return matchesKey ? found.content : undefined
  } catch (failure) {
    reportFailure('Could not read the certificate beside the key')(failure)
    return undefined
  }
}

export async function exportKey(entryId: string) {
  try {
    const { data, filename } = await callCommand('vm_export_key_bundle', { entryId })
    const path = await download(
      filename,
      new Blob([Uint8Array.fromBase64(data)], { type: 'application/zip' }),
    )
    toast.success('Key exported', { description: path })
  } catch (failure) {
    reportFailure('Could not export the key')(failure)
  }
}
