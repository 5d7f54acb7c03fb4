import { useState } from 'react'

import { callCommand, errorText } from '@/bridge'
import { Button } from '@/ui/button'
import { Dialog } from '@/ui/dialog'

import { makeFirstBackup, turnOn } from './automatic'
import { focusPassword, usePasswordFields } from './password-fields'
import { PathField } from './path'
import { useBackupStatus } from './status'
import { useLongWork, type BackupDialogProps } from './use-long-work'
import { shortPath } from './words'

export function TurnOnDialog({ account, home, onClose }: BackupDialogProps) {
  const [chosen, setChosen] = useState<string>()
  const folder = chosen ?? useBackupStatus.getState().status?.defaultFolder ?? ''
  const { busy, error, setError, close, run } = useLongWork('Could not turn on the automatic backup', onClose)
  const passwords = usePasswordFields(account, {
    locked: 'the backups',
    accountPasswordMissing: 'Enter your account password to turn it on.',
    accountHasNoPassword: 'This account has no password, so turning this on does not ask for one.',
  })

  const choose = () =>
    callCommand('plugin:dialog|open', {
      // The choice begins in the home folder, since the default folder may not exist yet.
      options: { title: 'Choose a folder for the backups', directory: true, defaultPath: chosen ?? home },
    }).then(
      path => typeof path === 'string' && setChosen(path),
      failure => setError(errorText(failure)),
    )

  const submit = () => {
    const given = passwords.take()
    if (!given) return
    run(async () => {
      await turnOn(account.userId, folder, given)
      close()
      await makeFirstBackup(account.userId, shortPath(folder, home, 60))
    })
  }

  return (
    <Dialog
      open
      onOpenChange={onClose}
      onOpenAutoFocus={focusPassword}
      title="Turn on automatic backup"
      description="Once a day while you use velith, it saves an encrypted backup into a folder you choose, if anything changed since the last one. It keeps the last 7 backups and one a week for 4 weeks."
      error={error}
      onSubmit={submit}
      buttons={
        <>
          <Button onClick={onClose}>{busy ? 'Close' : 'Cancel'}</Button>
          <Button type="submit" variant="primary" busy={busy} disabled={!folder}>
            Turn on
          </Button>
        </>
      }
    >
      <PathField label="Folder" path={folder} home={home} placeholder="No folder chosen" onClick={choose}>
        Choose…
      </PathField>
      {passwords.fields}
    </Dialog>
  )
}
