import { Copy, KeyRound, RectangleEllipsis, UserRound } from 'lucide-react'

import { callCommand } from '@/bridge'
import { reportFailure, toast } from '@/ui/notices'
import type { RowAction } from '@/ui/record-list'
import { copySecret } from '@/ui/secrets'

import { readEntry } from '../records/vault-store'

const parts = {
  publicKey: { name: 'Public key', icon: Copy },
  privateKey: { name: 'Private key', icon: KeyRound },
  username: { name: 'User name', icon: UserRound },
  password: { name: 'Password', icon: RectangleEllipsis },
} as const

type Part = keyof typeof parts

/** Puts a part of a key or an identity on the clipboard, and says so. */
export async function copyPart(entryId: string, part: Part) {
  const { name } = parts[part]
  const isSecret = part === 'privateKey' || part === 'password'
  try {
    const data = await readEntry(entryId, isSecret)
    const text = part === 'username' ? data.metadata.username : data[part]
    if (!text) return void toast.info(`It has no ${name.toLowerCase()}`)
    if (isSecret) return void (await copySecret(text, `${name} copied`))
    await callCommand('plugin:clipboard-manager|write_text', { text })
    toast.success(`${name} copied`)
  } catch (failure) {
    reportFailure(isSecret ? 'Could not copy the secret' : 'Could not copy to the clipboard')(failure)
  }
}

export const copying = (entryId: string, part: Part): RowAction => ({
  label: `Copy ${parts[part].name.toLowerCase()}`,
  icon: parts[part].icon,
  onSelect: () => void copyPart(entryId, part),
})
