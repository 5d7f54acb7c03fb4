import type { DetectedOs, Host } from './types'

/** The mark of a host as its tab stores it, such as "os:debian", for windows that haven't loaded the hosts. */
export const iconIdOf = ({ icon, os }: Pick<Host, 'icon' | 'os'>) => icon ?? (os ? `os:${os.id}` : null)

export const osOfIcon = (id: string | null | undefined): DetectedOs | undefined =>
  id?.startsWith('os:') ? { id: id.slice(3) } : undefined
