import { TriangleAlert } from 'lucide-react'
import { useEffect, useState } from 'react'

import { callCommand, errorText } from '@/bridge'
import type { LogFolder } from '@/bridge/commands.gen'
import { memberOf } from '@/bridge/readers'
import { Button } from '@/ui/button'
import { CutText } from '@/ui/cut-text'
import { ErrorLine } from '@/ui/error-line'
import { FieldRow } from '@/ui/field'
import { Switch } from '@/ui/switch'

import { useAccount } from '../account/store'
import { Group } from '../settings/section'
import { changeSetting, useSettingsStore } from '../settings/settings-store'

export function SessionLogs() {
  const userId = useAccount(({ account }) => account?.userId)
  const byUser = useSettingsStore(({ sessionLogsByUser }) => sessionLogsByUser)
  if (!userId) return null
  return (
    <Group title="Session logs">
      <FieldRow
        label="Log every terminal"
        hint="What new terminals show goes into a file that is not encrypted."
      >
        <Switch
          checked={memberOf(byUser, userId) === true}
          onChange={isOn => changeSetting('sessionLogsByUser', { ...byUser, [userId]: isOn })}
        />
      </FieldRow>
      <Folder />
    </Group>
  )
}

type FolderCommand = `session_log_${'folder' | 'choose_folder' | 'reset_folder' | 'open_folder'}`

function Folder() {
  const [folder, setFolder] = useState<LogFolder>()
  const [error, setError] = useState('')
  const [running, setRunning] = useState<FolderCommand>()
  const run = async (command: FolderCommand) => {
    if (running) return
    setRunning(command)
    setError('')
    try {
      const answer = await callCommand(command)
      if (answer) setFolder(answer)
    } catch (failure) {
      setError(errorText(failure))
    }
    setRunning(undefined)
  }
  useEffect(() => void run('session_log_folder'), [])

  return (
    <div role="group" aria-label="Folder" className="flex flex-col gap-2">
      <div>
        <p className="font-medium">Folder</p>
        <CutText className="block h-5 font-mono text-sm text-muted-foreground select-text">
          {folder?.path ?? ''}
        </CutText>
      </div>
      <div className="flex gap-2">
        <Button onClick={() => run('session_log_open_folder')}>Open folder</Button>
        <Button onClick={() => run('session_log_choose_folder')}>Choose folder…</Button>
        {(folder ? folder.custom : error) && (
          <Button onClick={() => run('session_log_reset_folder')}>Use the default folder</Button>
        )}
      </div>
      {folder?.private === false && (
        <p className="flex gap-2 text-sm">
          <TriangleAlert size={14} className="mt-[3px] shrink-0 text-warning-mark" aria-hidden />
          This folder can't keep files to you alone: others who use this computer may read the logs.
        </p>
      )}
      <ErrorLine>{error}</ErrorLine>
    </div>
  )
}
