import { toast } from '@/ui/notices'
import { counted, listed } from '@/ui/words'

import { useFingerprints } from '../fingerprints/store'
import { useHosts } from '../hosts/store'
import { useVault } from '../records/vault-store'

/** Says which of the person's own entries a backup lacks, since it would pass for a whole one. Empty when none. */
export function missingText(ids: readonly string[]): string {
  if (ids.length === 0) return ''
  const names = ids.flatMap(id => nameOf(id) ?? [])
  const places = new Set(ids.flatMap(id => placeOf(id) ?? []))
  return [
    counted(ids.length, "entry couldn't be read and isn't", "entries couldn't be read and aren't"),
    ' in this backup',
    names.length > 0 && `: ${listed(names)}`,
    '.',
    places.size > 0 && ` Look for “Can't be read” in ${listed([...places])}.`,
  ]
    .filter(Boolean)
    .join('')
}

/** The ids of the notices that name missing entries. They stay until they are read, or until the vault closes. */
export const missingNotices = { saved: 'backup-lacks-entries', automatic: 'automatic-backup-lacks-entries' }

/** Tells of a backup that was saved. The notice stays until somebody has read what the backup lacks. */
export function tellSaved(title: string, saved: string, unreadable: readonly string[]) {
  const missing = missingText(unreadable)
  if (missing)
    toast.warning(title, {
      id: missingNotices.saved,
      description: `${missing}\n${saved}`,
      duration: Infinity,
    })
  else toast.success(title, { description: saved })
}

/** An entry has a name here only if it could be read before. */
function nameOf(id: string): string | undefined {
  const { hosts, folders } = useHosts.getState()
  const name = hosts.get(id)?.name ?? folders.get(id)?.name ?? useVault.getState().entries.get(id)?.label
  if (name !== undefined) return `“${name}”`
  const fingerprint = useFingerprints.getState().fingerprints.get(id)
  return fingerprint && `the fingerprint of ${fingerprint.hostname}`
}

/** The list that shows the entry as one that can't be read. */
function placeOf(id: string): string | undefined {
  const isIt = (record: { id: string }) => record.id === id
  if (useHosts.getState().unreadable.some(isIt)) return 'Hosts'
  if (useFingerprints.getState().unreadable.some(isIt)) return 'Fingerprints'
  const entry = useVault.getState().unreadable.find(isIt)
  return entry && (entry.entryType === 'ssh-key' ? 'Vault › SSH keys' : 'Vault › Identities')
}
