import { counted } from '@/ui/words'

export const backupFiles = [{ name: 'velith backup', extensions: ['velith-vault'] }]

export const entries = (count: number) => counted(count, 'entry', 'entries')

/** With "~" for the home folder, and no longer than `most`: it loses its middle, since both ends tell where it is. */
export function shortPath(path: string, home: string | undefined, most: number): string {
  const isAtHome = home && (path === home || path.startsWith(`${home}/`))
  const letters = [...(isAtHome ? `~${path.slice(home.length)}` : path)]
  if (letters.length <= most) return letters.join('')
  const head = Math.floor(most / 3)
  return [...letters.slice(0, head), '…', ...letters.slice(head + 1 - most)].join('')
}
