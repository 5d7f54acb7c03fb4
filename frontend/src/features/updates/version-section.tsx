import { Button } from '@/ui/button'
import { ErrorLine } from '@/ui/error-line'
import { FieldRow } from '@/ui/field'
import { Switch } from '@/ui/switch'
import { timeAgo } from '@/ui/time'

import { tellUnsaved } from '../settings/dialog-store'
import { Group } from '../settings/section'
import { Version } from '../settings/version'
import { checkForUpdates, scheduleInstall } from './manager'
import { changeRecord, comingUpdate, readyVersion, rollbackNews, useUpdates } from './state'
import { phaseTexts, readyText, scheduledText, verdictTexts } from './words'

export default function VersionSection() {
  const { version, bundleType } = useUpdates()
  return (
    <>
      <Version version={version} />
      <Group title="Updates">
        {bundleType === null && <p>Updates aren't set up in this build.</p>}
        {bundleType === 'system' && (
          <p>This copy of velith can't replace itself. Update it the way it was installed.</p>
        )}
        {bundleType === 'program' && <Updates />}
      </Group>
    </>
  )
}

function Updates() {
  const state = useUpdates()
  const { record, version, phase, waitsUntil } = state
  const update = comingUpdate(state)
  const ready = readyVersion(state)
  const isScheduled = update?.installScheduled
  const isGivenUp = update && !ready && !isScheduled
  const verdict = state.verdict ?? (isGivenUp ? 'not installed' : undefined)
  const hasFailed = !phase && verdict && verdict !== 'up to date'
  const lastLook = record.lastCheckedAt
    ? `Last checked ${timeAgo(record.lastCheckedAt)}.`
    : 'Not checked yet.'
  const plan = isScheduled ? scheduledText(update, waitsUntil) : ready && readyText(ready)
  const isFresh = !phase && !plan && verdict === 'up to date'
  let status = plan ?? (isFresh ? verdictTexts[verdict] : lastLook)
  if (phase)
    status =
      phase === 'installing' && update?.installMode === 'on_quit'
        ? 'Installing the update…'
        : phaseTexts[phase]
  const rollback = rollbackNews(record, version)
  return (
    <>
      {rollback && <p className="rounded-md border border-border bg-muted p-3">{rollback}</p>}
      <div className="flex min-h-10 flex-wrap items-center justify-between gap-x-6 gap-y-2">
        <div className="min-w-0 grow basis-48">
          <p role="status" className="font-medium">
            {status}
          </p>
          {isFresh && <p className="text-sm text-muted-foreground">{lastLook}</p>}
          <ErrorLine>{hasFailed && verdictTexts[verdict]}</ErrorLine>
        </div>
        {ready && !phase && !hasFailed ? (
          <div className="flex gap-2">
            <Button onClick={() => void scheduleInstall('on_quit')}>Install when I quit</Button>
            <Button variant="primary" onClick={() => void scheduleInstall('now')}>
              Restart and update
            </Button>
          </div>
        ) : (
          !isScheduled && (
            <Button busy={phase !== undefined} onClick={() => void checkForUpdates()}>
              Check for updates
            </Button>
          )
        )}
      </div>
      <FieldRow label="Check for updates automatically" hint="Once a day, while a vault is open.">
        <Switch
          checked={record.automaticChecks ?? true}
          onChange={automaticChecks => void changeRecord(() => ({ automaticChecks })).catch(tellUnsaved)}
        />
      </FieldRow>
    </>
  )
}
