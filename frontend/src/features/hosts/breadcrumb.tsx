import { ChevronRight } from 'lucide-react'
import { Fragment } from 'react'

import { classes } from '@/ui/classes'
import { dropLook } from '@/ui/use-drop-target'

import { useFolderTarget } from './moving'
import type { Folder } from './types'

export function Breadcrumb({ path, onOpen }: { path: Folder[]; onOpen: (id: string | null) => void }) {
  const steps = [{ id: null, name: 'Hosts' }, ...path]
  return (
    <nav aria-label="Folder" className="-ml-1 flex min-w-0 grow items-center">
      {steps.map((step, i) => (
        <Fragment key={step.id}>
          {i > 0 && <ChevronRight size={14} className="shrink-0 text-muted-foreground" aria-hidden />}
          <Step {...step} isLast={i === path.length} onOpen={() => onOpen(step.id)} />
        </Fragment>
      ))}
    </nav>
  )
}

function Step({
  id,
  name,
  isLast,
  onOpen,
}: {
  id: string | null
  name: string
  isLast: boolean
  onOpen: () => void
}) {
  const target = useFolderTarget(id)
  const look = 'truncate rounded-sm px-1 py-0.5 text-lg font-semibold'
  if (isLast)
    return (
      <h1 className={look}>
        <bdi>{name}</bdi>
      </h1>
    )
  return (
    <button
      {...target}
      type="button"
      onClick={onOpen}
      className={classes(look, dropLook, 'min-w-8 shrink-100 text-muted-foreground hover:text-foreground')}
    >
      <bdi>{name}</bdi>
    </button>
  )
}
