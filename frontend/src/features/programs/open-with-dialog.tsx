import { AppWindow, FilePen, FolderSearch, type LucideIcon } from 'lucide-react'
import { useEffect, useState, type KeyboardEvent } from 'react'

import { callCommand } from '@/bridge'
import type { InstalledProgram } from '@/bridge/commands.gen'
import { Button } from '@/ui/button'
import { Checkbox } from '@/ui/checkbox'
import { Dialog } from '@/ui/dialog'
import { settingSaveFailed } from '@/ui/notices'
import { Spinner } from '@/ui/spinner'
import { useDialogState } from '@/ui/use-dialog-state'

import { nameOf } from '../sftp/paths'
import { endingOf, programName, saveProgram } from './associations'
import { openInProgram } from './copies'

/** The ways to open a server's file. The first one has the focus, and Enter takes it. */
export default function OpenWithDialog({
  sessionId,
  path,
  saved,
  note,
  onBuiltIn,
  onClose,
}: {
  sessionId: string
  path: string
  /** The program that was saved for the file's ending. */
  saved: string | undefined
  note?: string | false
  /** Missing where the built-in editor refuses the file. */
  onBuiltIn?: () => void
  onClose: () => void
}) {
  const { saving, error, handleSubmit, setError } = useDialogState({ isOpen: true, onDone: onClose })
  const [isAlways, setAlways] = useState(false)
  const [programs, setPrograms] = useState<InstalledProgram[]>()
  useEffect(() => {
    void callCommand('sftp_list_programs', { remotePath: path })
      .catch(failure => {
        console.error('[Programs] Could not list the programs:', failure)
        return []
      })
      .then(setPrograms)
  }, [path])
  const ending = endingOf(path)

  const open = (program: string | undefined) =>
    handleSubmit(async () => {
      if (program) await openInProgram(sessionId, path, program)
      else onBuiltIn?.()
      if (isAlways) await saveProgram(ending, program).catch(settingSaveFailed)
    })
  const choose = async () => {
    const options = { title: 'Choose program', defaultPath: '/usr/bin' }
    const chosen = await callCommand('plugin:dialog|open', { options })
    if (typeof chosen === 'string') await open(chosen)
  }

  // The dialog waits for the list of programs: rows that came later would move the others under the pointer.
  if (!programs) return null
  const wayThrough = ({ name, path }: InstalledProgram, detail?: string): Way => ({
    icon: AppWindow,
    label: name,
    ...(detail && { detail }),
    take: () => open(path),
  })
  const savedName = saved && (programs.find(({ path }) => path === saved)?.name ?? programName(saved))
  const ways: Way[] = [
    ...(onBuiltIn ? [{ icon: FilePen, label: 'Built-in editor', take: () => open(undefined) }] : []),
    ...(saved && savedName ? [wayThrough({ name: savedName, path: saved }, saved)] : []),
    ...programs.filter(({ path }) => path !== saved).map(program => wayThrough(program)),
    {
      icon: FolderSearch,
      label: 'Choose program…',
      take: () => choose().catch(failure => setError(String(failure))),
    },
  ]
  return (
    <Dialog
      open
      onOpenChange={onClose}
      title="Open with"
      description={
        <>
          <bdi className="block truncate">{nameOf(path)}</bdi>
          {note}
        </>
      }
      error={error}
      buttons={
        <>
          {saving && (
            <span role="status" className="flex grow items-center gap-2 text-muted-foreground">
              <Spinner />
              Fetching the file
            </span>
          )}
          <Button onClick={onClose}>Cancel</Button>
        </>
      }
    >
      <div role="group" aria-label="Programs" className="flex flex-col gap-1" onKeyDown={stepByArrows}>
        {ways.map(({ icon: Icon, label, detail, take }, place) => (
          <button
            key={place}
            type="button"
            autoFocus={place === 0}
            aria-label={label}
            onClick={() => saving || void take()}
            className="group flex h-10 items-center gap-3 rounded-md border border-border px-3 text-left -outline-offset-2 hover:bg-accent/50 hover:text-accent-foreground focus:bg-accent focus:text-accent-foreground"
          >
            <Icon size={16} className="shrink-0" aria-hidden />
            <bdi className="max-w-60 shrink-0 truncate font-medium">{label}</bdi>
            <bdi className="truncate text-sm text-muted-foreground group-hover:text-current group-focus:text-current">
              {detail}
            </bdi>
          </button>
        ))}
      </div>
      {ending && (
        <Checkbox checked={isAlways} onChange={setAlways}>
          Always for <bdi>.{ending}</bdi> files
        </Checkbox>
      )}
    </Dialog>
  )
}

interface Way {
  icon: LucideIcon
  label: string
  detail?: string
  take: () => Promise<unknown>
}

function stepByArrows({ key, target }: KeyboardEvent) {
  const { nextElementSibling, previousElementSibling } = target as Element
  const next = { ArrowDown: nextElementSibling, ArrowUp: previousElementSibling }[key]
  if (next instanceof HTMLElement) next.focus()
}
