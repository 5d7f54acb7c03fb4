import type { LucideIcon } from 'lucide-react'
import { createContext } from 'react'

/** The main window's areas, such as its hosts. A tab can show those that have a `startPage`, and stores that name. */
export const TabPages = createContext<readonly { startPage?: string; label: string; icon: LucideIcon }[]>([])
