import { TriangleAlert, X } from 'lucide-react'
import { useEffect, useState } from 'react'

import { callCommand } from '@/bridge'
import { Button, IconButton } from '@/ui/button'
import { ErrorLine } from '@/ui/error-line'
import { FieldRow } from '@/ui/field'
import { Switch } from '@/ui/switch'
import { dayAndTime } from '@/ui/time'
import { counted, listed } from '@/ui/words'

import { useAccount } from '../account/store'
import { Group } from '../settings/section'
import { turnOff } from './automatic'
import { ExportDialog } from './export-dialog'
import { ImportDialog } from './import-dialog'
import { useImportWish } from './import-wish'
import { reportAndKeep, useLastFailure } from './last-failure'
import { missingText } from './missing'
import { ShortPath } from './path'
import { considerReminder, dismissReminder, markReminderRead, useReminder, type Reminder } from './reminder'
import { refreshStatus, useBackupStatus } from './status'
import { exportFolder } from './export-folder'
import { useTooLargeTeams } from './teams'
import { TurnOnDialog } from './turn-on-dialog'

const dialogs = { export: ExportDialog, import: ImportDialog, turnOn: TurnOnDialog }

/** Makes each row's control only as wide as it needs to be, since the text beside it is long. */
const rowLook = '*:last:w-auto'

export default function BackupSection() {
  const account = useAccount(({ account }) => account)
  const { status, error } = useBackupStatus()
  const { reminder } = useReminder()
  const lastFailure = useLastFailure(({ text }) => text)
  const [asking, setAsking] = useState<keyof typeof dialogs>()
  const wantsImport = useImportWish(({ isWanted }) => isWanted)
  const [home, setHome] = useState<string>()
  const userId = account?.userId
  useEffect(() => {
    if (!userId) return
    void refreshStatus(userId)
    // The reminder that is shown may have counted the entries long ago.
    void considerReminder(userId)
  }, [userId])
  useEffect(() => void callCommand('local_get_home_dir').then(setHome, () => {}), [])
  useEffect(() => {
    if (!wantsImport) return
    useImportWish.setState({ isWanted: false })
    setAsking('import')
  }, [wantsImport])

  const tooLarge = useTooLargeTeams(userId)
  const missing = status && missingText(status.unreadable)
  const exportedTo = userId && exportFolder(userId)
  const Asking = asking && dialogs[asking]
  const switchTo = (isOn: boolean) => {
    if (isOn) setAsking('turnOn')
    else if (userId) turnOff(userId).catch(reportAndKeep('Could not turn off the automatic backup'))
  }

  return (
    <>
      <ErrorLine>{lastFailure}</ErrorLine>
      {reminder && <ReminderCard reminder={reminder} onBackUp={() => setAsking('export')} />}
      <Group title="Backup">
        <div>
          <p hidden={Boolean(error)} className="min-h-5 font-medium">
            {status &&
              (status.lastBackupAt == null
                ? 'No backup yet.'
                : `Last backup ${dayAndTime(status.lastBackupAt)}.`)}
          </p>
          {missing && (
            <p className="my-1 flex gap-2">
              <TriangleAlert size={16} className="mt-0.5 shrink-0 text-warning-mark" aria-hidden />
              {missing}
            </p>
          )}
          {tooLarge.length > 0 && (
            <p className="my-1">{`${listed(tooLarge)} ${tooLarge.length === 1 ? 'has' : 'have'} too many entries for a backup, so they aren't in it.`}</p>
          )}
          <p className="text-sm text-muted-foreground">
            A backup is encrypted with a password you choose for it. Entries kept only on this device exist
            nowhere else, so a backup is their only copy.
          </p>
        </div>
        <FieldRow
          label="Automatic backup"
          className={rowLook}
          error={error && `Not available: ${error}`}
          hint={
            status?.autoFolder ? (
              <>
                Daily while you use velith, to <ShortPath path={status.autoFolder} home={home} most={48} />
              </>
            ) : (
              <span className={status ? '' : 'invisible'}>
                Daily while you use velith, encrypted, to a folder you choose
              </span>
            )
          }
        >
          <Switch checked={Boolean(status?.autoFolder)} onChange={switchTo} disabled={!account || !status} />
        </FieldRow>
        <FieldRow
          label="Export"
          hint={
            <>
              Hosts, SSH keys, identities, folders and fingerprints
              {exportedTo && (
                <span className="block">
                  The last one is in <ShortPath path={exportedTo} home={home} most={48} />
                </span>
              )}
            </>
          }
          className={rowLook}
        >
          <Button className="w-22" disabled={!account} onClick={() => setAsking('export')}>
            Export…
          </Button>
        </FieldRow>
        <FieldRow
          label="Import"
          hint="Add the entries of a backup to your personal workspace"
          className={rowLook}
        >
          <Button className="w-22" disabled={!account} onClick={() => setAsking('import')}>
            Import…
          </Button>
        </FieldRow>
      </Group>
      {Asking && account && <Asking account={account} home={home} onClose={() => setAsking(undefined)} />}
    </>
  )
}

function ReminderCard({ reminder, onBackUp }: { reminder: Reminder; onBackUp: () => void }) {
  useEffect(() => {
    if (reminder.unread) markReminderRead(reminder)
  }, [reminder])
  return (
    <aside
      aria-label="Reminder"
      className="flex items-center gap-3 rounded-md border border-border bg-muted p-3 pr-2"
    >
      <TriangleAlert size={16} className="mt-0.5 shrink-0 self-start text-warning-mark" aria-hidden />
      <div className="min-w-0 grow">
        <p className="font-medium">Back up what is only on this device</p>
        <p className="text-sm text-muted-foreground">
          {counted(reminder.onlyHere, 'entry is', 'entries are')} only on this device. If it is lost, they are
          gone. A backup keeps a copy you control.
        </p>
      </div>
      <Button variant="primary" onClick={onBackUp}>
        Back up
      </Button>
      <IconButton
        label="Dismiss the reminder"
        icon={X}
        className="-ml-2"
        onClick={() => dismissReminder(reminder)}
      />
    </aside>
  )
}
