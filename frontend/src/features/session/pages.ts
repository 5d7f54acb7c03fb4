import type { LucideIcon } from 'lucide-react'
import { createContext } from 'react'

/** The areas of the window that a tab can stand for. `startPage` is what such a tab calls its page. */
export const TabPages = createContext<readonly { startPage?: string; label: string; icon: LucideIcon }[]>([])
