import type { DetectedOs, Host } from './types'

/** What a tab keeps of its host's mark, for windows that have no hosts: a kind, a colon and a name. */
export const iconIdOf = ({ icon, os }: Pick<Host, 'icon' | 'os'>) => icon ?? (os ? `os:${os.id}` : null)

export const osOfIcon = (id: string | null | undefined): DetectedOs | undefined =>
  id?.startsWith('os:') ? { id: id.slice(3) } : undefined
