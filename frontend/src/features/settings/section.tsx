import type { LucideIcon } from 'lucide-react'
import type { ComponentType, ReactNode } from 'react'

import type { SectionName } from './dialog-store'

export interface SettingsSection {
  name: SectionName
  label: string
  icon: LucideIcon
  page: ComponentType
  /** True while the page holds something that the person should see. */
  useHasNews?: () => boolean
}

/** Settings that belong together. */
export function Group({ title, children }: { title?: string; children: ReactNode }) {
  return (
    <section aria-label={title} className="flex flex-col gap-3">
      {title && <h3 className="text-sm font-semibold text-muted-foreground">{title}</h3>}
      {children}
    </section>
  )
}
