import { Trash2 } from 'lucide-react'
import { useEffect, useRef, useState } from 'react'

import { errorText } from '@/bridge'
import { IconButton } from '@/ui/button'
import { CutText } from '@/ui/cut-text'
import { ErrorLine } from '@/ui/error-line'

import { Group } from '../settings/section'
import { savedPrograms, saveProgram } from './associations'

/** Lists and removes the programs that were saved for endings. */
export default function FileSettings() {
  const [programs, setPrograms] = useState<Awaited<ReturnType<typeof savedPrograms>>>()
  const [error, setError] = useState('')
  const body = useRef<HTMLDivElement>(null)
  const show = (after?: Promise<void>) =>
    void Promise.resolve(after)
      .then(savedPrograms)
      .then(setPrograms, failure => setError(errorText(failure)))
  useEffect(() => show(), [])

  return (
    <Group title="Programs for a server's files">
      <div ref={body} tabIndex={-1} className="flex flex-col gap-3 outline-none">
        <p className="text-muted-foreground">
          Enter and a double click open a file in the program that is saved for its ending, else in the
          built-in editor. To save one, choose "Open with…" on a server's file.
        </p>
        {programs?.length === 0 && <p>No program is saved yet.</p>}
        <ul className="divide-y divide-border rounded-md border border-border empty:hidden">
          {programs?.map(({ ending, program }) => (
            <li
              key={ending}
              className="grid h-10 grid-cols-[96px_minmax(0,1fr)_auto] items-center gap-3 pr-1 pl-3"
            >
              <CutText className="font-medium">{`.${ending}`}</CutText>
              <CutText className="font-mono text-sm">{program}</CutText>
              <IconButton
                label={`Remove the program for .${ending}`}
                icon={Trash2}
                onClick={() => {
                  body.current?.focus()
                  show(saveProgram(ending, undefined))
                }}
              />
            </li>
          ))}
        </ul>
        <ErrorLine>{error}</ErrorLine>
      </div>
    </Group>
  )
}
