import type { DetectedOs, Host } from './types'

/** The name of a host's icon, such as "os:debian". Its tab stores it for windows that haven't loaded the hosts. */
export const iconIdOf = ({ icon, os }: Pick<Host, 'icon' | 'os'>) => icon ?? (os ? `os:${os.id}` : null)

export const osOfIcon = (id: string | null | undefined): DetectedOs | undefined =>
  id?.startsWith('os:') ? { id: id.slice(3) } : undefined
