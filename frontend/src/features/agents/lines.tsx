// The look that the lists in Settings › AI agents share.
import type { LucideIcon } from 'lucide-react'
import type { ReactNode } from 'react'

import { CutText } from '@/ui/cut-text'

export const listLook = 'divide-y divide-input rounded-md border border-input'

export const Part = ({
  title,
  actions,
  children,
}: {
  title: string
  actions?: ReactNode
  children: ReactNode
}) => (
  <section aria-label={title} className="flex flex-col gap-2">
    <div className="flex items-center gap-2">
      <h3 className="grow text-sm font-semibold text-muted-foreground">{title}</h3>
      {actions}
    </div>
    {children}
  </section>
)

export const Line = (props: { icon: LucideIcon; name: string; detail: string; children: ReactNode }) => (
  <li className="flex h-10 items-center gap-2 pr-1 pl-3">
    <props.icon size={16} className="shrink-0 text-muted-foreground" aria-hidden />
    <CutText className="max-w-2/5 shrink-0 font-medium">{props.name}</CutText>
    <CutText className="grow text-sm text-muted-foreground">{props.detail}</CutText>
    {props.children}
  </li>
)

export const Nothing = ({ title, text }: { title: string; text?: string }) => (
  <div className="rounded-md border border-dashed border-input px-3 py-2.5 text-center">
    <p className="font-medium">{title}</p>
    {text && <p className="text-sm text-muted-foreground">{text}</p>}
  </div>
)
