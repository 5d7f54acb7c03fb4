import { ChevronRight } from 'lucide-react'
import { useEffect, useState, type ReactNode } from 'react'

import { Loading } from '@/ui/empty-state'

import { Group } from './section'

type Licences = (typeof import('virtual:licences'))['default']

/** A build that sends more says so in the children. */
export function Privacy({ children }: { children?: ReactNode }) {
  return (
    <>
      <Group title="What velith sends">
        {children ?? (
          <p>
            Nothing. velith connects to the servers that you open, and to no other, but for the server of your
            account if you have one: that gets your vault only sealed. It counts nothing and reports nothing.
          </p>
        )}
      </Group>
      <Group title="Licences">
        <p>velith is made with the work of others. These are its terms.</p>
        <LicenceList />
      </Group>
    </>
  )
}

function LicenceList() {
  const [licences, setLicences] = useState<Licences>()
  useEffect(() => void import('virtual:licences').then(module => setLicences(module.default)), [])
  if (!licences) return <Loading />
  return (
    <div className="divide-y divide-border rounded-md border border-border">
      {licences.map(({ names, text }) => (
        <details key={names[0]} className="group">
          <summary className="flex h-9 items-center gap-2 px-3 -outline-offset-2">
            <ChevronRight size={14} className="shrink-0 group-open:rotate-90" aria-hidden />
            <span className="truncate">{names.join(', ')}</span>
          </summary>
          <pre className="px-3 pb-3 font-mono text-xs whitespace-pre-wrap select-text">{text}</pre>
        </details>
      ))}
    </div>
  )
}
