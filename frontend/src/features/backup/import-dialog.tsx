import { useRef, useState } from 'react'

import { callCommand, errorText } from '@/bridge'
import { Button } from '@/ui/button'
import { Dialog } from '@/ui/dialog'
import { Field, FieldRow, PasswordInput } from '@/ui/field'
import { toast } from '@/ui/notices'
import { Switch } from '@/ui/switch'
import { dayAndTime } from '@/ui/time'
import { counted, listed } from '@/ui/words'

import { useServerStore } from '../account/server-stores'
import { openUserId } from '../account/store'
import { chosenFrom, copiesFrom, openBackup, storeImport, type OpenedBackup } from './importing'
import { clearFailure } from './last-failure'
import { PathField } from './path'
import { useBackupStatus } from './status'
import { exportFolder } from './export-folder'
import { useLongWork, type BackupDialogProps } from './use-long-work'
import { backupFiles, entries } from './words'

export function ImportDialog({ account, home, onClose }: BackupDialogProps) {
  const [path, setPath] = useState('')
  const [password, setPassword] = useState('')
  const [whole, setWhole] = useState<OpenedBackup>()
  const [wantsCopies, setWantsCopies] = useState(false)
  const copies = whole ? copiesFrom(whole) : []
  const haveChanged = copies.some(({ hasChanged }) => hasChanged)
  const opened = whole && chosenFrom(whole, wantsCopies)
  const [wantsSync, setWantsSync] = useState(true)
  const syncs = wantsSync && opened?.canSync === true
  const passwordField = useRef<HTMLInputElement>(null)
  const { busy, error, setError, isShown, close, run } = useLongWork('Could not import the backup', onClose)

  const choose = async () => {
    const defaultPath = exportFolder(account.userId) ?? useBackupStatus.getState().status?.autoFolder ?? home
    const chosen = await callCommand('plugin:dialog|open', {
      options: { title: 'Choose a velith backup', filters: backupFiles, defaultPath },
    })
    if (typeof chosen !== 'string') return
    setPath(chosen)
    setError('')
    passwordField.current?.focus()
  }

  const open = async () => {
    try {
      setWhole(await openBackup(account.userId, path, password))
      setPassword('')
    } catch (failure) {
      if (isShown()) throw failure // otherwise nobody wants the file any more
    }
  }

  const store = async (backup: OpenedBackup) => {
    await storeImport(backup, syncs ? 'synced' : 'device')
    const place = syncs ? 'Syncing to your other devices.' : 'Kept only on this device.'
    toast.success(`${contentOf(backup)} imported`, {
      description: openUserId() === backup.userId ? place : 'They are in the account that was open before.',
    })
    clearFailure()
    close()
  }

  return (
    <Dialog
      open
      onOpenChange={onClose}
      title="Import a backup"
      description="Brings the entries of a velith backup into your personal workspace: one you exported, or one the automatic backup wrote."
      error={error}
      onSubmit={() => run(opened ? () => store(opened) : open)}
      buttons={
        <>
          <Button onClick={onClose}>{busy && opened ? 'Close' : 'Cancel'}</Button>
          {opened ? (
            <Button
              key="import"
              type="submit"
              variant="primary"
              busy={busy}
              disabled={countsOf(opened).length === 0}
              autoFocus
            >
              Import {contentOf(opened)}
            </Button>
          ) : (
            <Button type="submit" variant="primary" busy={busy} disabled={!path || !password}>
              Open
            </Button>
          )}
        </>
      }
    >
      {opened ? (
        <>
          <Preview
            opened={opened}
            ifEmpty={haveChanged ? 'Nothing else is missing' : 'Nothing is missing'}
            syncs={syncs}
            onSyncs={setWantsSync}
          />
          {copies.length > 0 && (
            <FieldRow
              label={`Also copies of the ${entries(copies.length)} that you ${haveChanged ? 'have in another state' : 'still have'}`}
              hint={`As they were then${haveChanged ? ', with their passwords' : ''}. Without them, only what is missing comes back.`}
              className="*:last:w-auto"
            >
              <Switch checked={wantsCopies} onChange={setWantsCopies} />
            </FieldRow>
          )}
        </>
      ) : (
        <>
          <PathField
            label="File"
            path={path}
            home={home}
            placeholder="No file chosen"
            disabled={busy}
            onClick={() => choose().catch(failure => setError(errorText(failure)))}
          >
            Choose file…
          </PathField>
          <Field label="Backup password">
            <PasswordInput
              ref={passwordField}
              value={password}
              onChange={event => setPassword(event.target.value)}
            />
          </Field>
        </>
      )}
    </Dialog>
  )
}

/** A backup can bring folders alone. */
const contentOf = (backup: OpenedBackup) =>
  (backup.entries.length === 0 && listed(countsOf(backup))) || entries(backup.entries.length)

function countsOf({ entries, folders, fingerprints }: OpenedBackup): string[] {
  const ofKind = (kind: string) => entries.filter(entry => entry.kind === kind).length
  const counts: Parameters<typeof counted>[] = [
    [ofKind('host'), 'host'],
    [ofKind('ssh-key'), 'SSH key'],
    [ofKind('identity'), 'identity', 'identities'],
    [folders.length, 'folder'],
    [fingerprints.length, 'fingerprint'],
  ]
  return counts.filter(([count]) => count > 0).map(count => counted(...count))
}

function Preview({
  opened,
  ifEmpty,
  syncs,
  onSyncs,
}: {
  opened: OpenedBackup
  ifEmpty: string
  syncs: boolean
  onSyncs: (syncs: boolean) => void
}) {
  const hasServer = useServerStore(({ accountKind }) => accountKind !== 'local')
  const fromTeams = opened.entries.filter(({ fromTeam }) => fromTeam).length
  const whyNoSync = !hasServer
    ? 'This account has no server: everything in it stays on this device.'
    : !opened.canSync && 'Your personal entries stay on each device. Change this in Settings → Sync.'
  return (
    <>
      <div role="status" className="flex flex-col gap-1 rounded-md border border-border bg-muted p-3">
        <p className="font-medium">{listed(countsOf(opened)) || ifEmpty}</p>
        <div className="flex flex-col gap-1 text-sm text-muted-foreground">
          <p>
            Made on {dayAndTime(opened.exportedAt)}.
            {opened.entries.length > 0 && ' They come in as new entries, beside anything you already have.'}
          </p>
          {fromTeams > 0 && (
            <p>
              {counted(fromTeams, 'entry is a copy', 'entries are copies')} of a team's, in a folder named
              after the team.
            </p>
          )}
          {opened.fingerprints.length > 0 && (
            <p>A fingerprint for a server you already trust keeps the key you have.</p>
          )}
        </div>
      </div>
      <FieldRow label="Sync to your other devices" hint={whyNoSync} className="*:last:w-auto">
        <Switch checked={syncs} onChange={onSyncs} disabled={Boolean(whyNoSync)} />
      </FieldRow>
    </>
  )
}
