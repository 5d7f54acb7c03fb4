import { RadioGroup } from 'radix-ui'
import { useEffect, useId, useState } from 'react'

import { errorText } from '@/bridge'
import { Button } from '@/ui/button'
import { Dialog } from '@/ui/dialog'
import { reportFailure, toast } from '@/ui/notices'

import { useWorkspaceStore } from '../account/server-stores'
import { canCopyFrom, useTeamStore } from '../account/team-store'
import { whileWorking } from '../records/work'
import { countEntries, type BackupScope } from './counts'
import { notDownloaded, saveAs, saveAsDownload, sealBackup, type SealedBackup } from './exporting'
import { keepFailure } from './last-failure'
import { focusPassword, usePasswordFields } from './password-fields'
import { useLongWork, type BackupDialogProps } from './use-long-work'
import { entries } from './words'

const failureTitle = 'Could not export the backup'

type Counts = Record<BackupScope, number>

export function ExportDialog({ account, onClose }: BackupDialogProps) {
  const { userId } = account
  const [scope, setScope] = useState<BackupScope>('all')
  const hasTeams = useTeamStore(({ teams }) => teams.length > 0)
  const [counts, setCounts] = useState<Counts>()
  const [unsaved, setUnsaved] = useState<SealedBackup>()
  const { busy, error, setError, isShown, close, run } = useLongWork(failureTitle, onClose)
  const passwords = usePasswordFields(account, {
    locked: 'the file',
    accountPasswordMissing: 'Enter your account password to export.',
    accountHasNoPassword:
      'This account has no password, so the export does not ask for one. Anyone at this device can export it.',
  })
  useEffect(() => void countEntries(userId).then(setCounts, failure => setError(errorText(failure))), [])

  const submit = () => {
    if (unsaved) return run(async () => (await saveAs(unsaved)) && close())
    const given = passwords.take()
    if (!given) return
    run(() =>
      whileWorking(async () => {
        const backup = await sealBackup(userId, scope, given)
        if (await saveAsDownload(backup)) close()
        else if (isShown()) setUnsaved(backup)
        else offerAnotherPlace(backup)
      }),
    )
  }

  return (
    <Dialog
      open
      onOpenChange={onClose}
      onOpenAutoFocus={focusPassword}
      title="Export a backup"
      description={`An encrypted file with your personal entries.${
        hasTeams ? " A team's entries come along where the team lets you copy them." : ''
      }`}
      error={
        error || (unsaved ? notDownloaded : isEmpty('all', counts) ? 'There is nothing to back up.' : '')
      }
      onSubmit={submit}
      buttons={
        <>
          <Button onClick={onClose}>{busy ? 'Close' : 'Cancel'}</Button>
          {unsaved ? (
            <Button key="save" type="submit" variant="primary" busy={busy} autoFocus>
              Save as…
            </Button>
          ) : (
            <Button type="submit" variant="primary" busy={busy} disabled={!counts || isEmpty(scope, counts)}>
              Export
            </Button>
          )}
        </>
      }
    >
      {unsaved ? (
        <p>The backup is ready. Choose another place for it.</p>
      ) : (
        <>
          <Scopes value={scope} onChange={setScope} counts={counts} hasTeams={hasTeams} />
          {passwords.fields}
        </>
      )}
    </Dialog>
  )
}

/** Whether there is nothing to back up. The counts leave out teams' entries, which may be all that somebody has. */
const isEmpty = (scope: BackupScope, counts: Counts | undefined) =>
  counts?.[scope] === 0 && !(scope === 'all' && useTeamStore.getState().teams.some(canCopyFrom))

function offerAnotherPlace(backup: SealedBackup) {
  const save = () =>
    saveAs(backup).then(
      isSaved => isSaved || offerAnotherPlace(backup),
      failure => {
        reportFailure('Could not save the backup')(failure)
        offerAnotherPlace(backup)
      },
    )
  keepFailure(failureTitle, notDownloaded)
  toast.error(failureTitle, {
    description: notDownloaded,
    action: { label: 'Save as…', onClick: () => void save() },
    duration: Infinity,
  })
}

function Scopes({
  value,
  onChange,
  counts,
  hasTeams,
}: {
  value: BackupScope
  onChange: (scope: BackupScope) => void
  counts: Counts | undefined
  hasTeams: boolean
}) {
  const { workspaces, currentPersonalWorkspaceId } = useWorkspaceStore()
  const current = workspaces.length > 1 && workspaces.find(({ id }) => id === currentPersonalWorkspaceId)
  const id = useId()
  const choices: [BackupScope, string, string][] = [
    [
      'all',
      'Everything',
      `with their folders and fingerprints${hasTeams ? ', and the team entries you may copy' : ''}`,
    ],
    ['device', 'Only entries on this device', 'that exist nowhere else'],
  ]
  if (current) choices.push(['workspace', `Only “${current.name}”`, 'in this personal workspace'])
  return (
    <RadioGroup.Root
      aria-label="What to export"
      value={value}
      onValueChange={scope => onChange(scope as BackupScope)}
      className="flex flex-col gap-2"
    >
      {choices.map(([scope, name, text]) => (
        <label key={scope} className="flex gap-2 has-disabled:opacity-50">
          <RadioGroup.Item
            value={scope}
            disabled={isEmpty(scope, counts)}
            aria-label={name}
            aria-describedby={id + scope}
            className="mt-0.5 grid size-4 shrink-0 place-items-center rounded-full border border-muted-foreground bg-muted data-[state=checked]:border-primary data-[state=checked]:bg-primary"
          >
            <RadioGroup.Indicator className="size-1.5 rounded-full bg-primary-foreground" />
          </RadioGroup.Item>
          <span className="min-w-0">
            <bdi className="block truncate font-medium">{name}</bdi>
            {/* The text keeps its place while the entries are still being counted. */}
            <span
              id={id + scope}
              className={`block text-sm text-muted-foreground ${counts ? '' : 'invisible'}`}
            >
              {entries(counts?.[scope] ?? 0)} {text}
            </span>
          </span>
        </label>
      ))}
    </RadioGroup.Root>
  )
}
