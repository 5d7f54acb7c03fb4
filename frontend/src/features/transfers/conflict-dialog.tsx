import { useEffect, useRef, useState, type ReactNode } from 'react'

import { callCommand, errorText } from '@/bridge'
import type { ConflictFileInfo, JobConflictPayload } from '@/bridge/commands.gen'
import { Button } from '@/ui/button'
import { Checkbox } from '@/ui/checkbox'
import { Dialog } from '@/ui/dialog'
import { useOwnPresses } from '@/ui/own-presses'

import { exactDate, exactSize, formatSize } from '../sftp/format'
import { getSession } from '../sftp/store'
import { useQuietKeys } from '../prompts/quiet-keys'
import { useReadingTime } from '../prompts/reading-time'
import { answer, isAsking, putOffQuestions } from './actions'
import { ledger } from './ledger'
import { groupOf, isFinished, type Job, type Policy } from './types'

/** Asks about files that exist already, one at a time and the oldest first. */
export function ConflictDialog({ oldest }: { oldest: Job }) {
  // A dialog that comes unasked must not take keys that were meant for a terminal.
  const isQuiet = useQuietKeys(oldest.isExpected)
  // The last question stays until the next is there, so that the dialog doesn't blink.
  const [shown, setShown] = useState<{ job: Job; question: JobConflictPayload }>()
  // What somebody is looking at isn't swapped for an older question that comes late.
  const job = isQuiet && shown && isAsking(shown.job) ? shown.job : oldest
  const { jobId } = job

  useEffect(() => {
    let isWanted = true
    void callCommand('sftp_get_job_conflict', { jobId }).then(question => {
      if (question && isWanted) setShown({ job, question })
    })
    return () => void (isWanted = false)
  }, [jobId])

  return isQuiet && shown && <Question {...shown} />
}

function Question({
  job,
  question: { source, target, hasChangedAgain },
}: {
  job: Job
  question: JobConflictPayload
}) {
  const [forTheRest, setForTheRest] = useState(false)
  const [error, setError] = useState('')
  const keepBoth = useRef<HTMLButtonElement>(null)
  const { isReadable, noteAnswer } = useReadingTime(job, job.isExpected)
  useEffect(() => {
    if (isReadable) keepBoth.current?.focus()
  }, [job, isReadable])
  useEffect(() => {
    setForTheRest(false)
    setError('')
  }, [job])

  const hasRest = ledger.jobs
    .values()
    .some(other => other !== job && groupOf(other) === groupOf(job) && !isFinished(other))
  const server = getSession(job.sessionId)?.hostName ?? 'The server'
  const [from, to] = job.direction === 'upload' ? ['This computer', server] : [server, 'This computer']
  const choose = (policy: Policy) => () => {
    if (job.status !== 'conflict') return
    noteAnswer()
    answer(job, policy, forTheRest).catch(failure => setError(errorText(failure)))
  }

  return (
    <Dialog
      open
      role="alertdialog"
      takesPresses={isReadable}
      onOpenAutoFocus={event => event.preventDefault()}
      onOpenChange={putOffQuestions}
      title={
        <span className="wrap-anywhere">
          <bdi>{target.name}</bdi> exists already
        </span>
      }
      description={hasChangedAgain && 'It has changed again.'}
      error={error}
      buttons={
        <Answers key={job.jobId}>
          <Button onClick={choose('overwrite')}>Overwrite</Button>
          <Button onClick={choose('overwriteIfNewer')}>Overwrite if newer</Button>
          <Button onClick={choose('skip')}>Skip</Button>
          <Button ref={keepBoth} variant="primary" onClick={choose('rename')}>
            Keep both
          </Button>
        </Answers>
      }
    >
      <div className="divide-y rounded-md border">
        <Side title="Arriving" place={from} file={source} other={target} />
        <Side title="Already there" place={to} file={target} other={source} />
      </div>
      {hasRest && (
        <Checkbox checked={forTheRest} onChange={setForTheRest}>
          Do the same for the rest of this folder
        </Checkbox>
      )}
    </Dialog>
  )
}

/** Made anew for each question: the rest of a double click would answer for a file that nobody has looked at. */
const Answers = ({ children }: { children: ReactNode }) => (
  <div {...useOwnPresses()} className="contents">
    {children}
  </div>
)

function Side({
  title,
  place,
  file,
  other,
}: {
  title: string
  place: string
  file: ConflictFileInfo
  other: ConflictFileInfo
}) {
  const isNewer = (file.modified ?? -Infinity) > (other.modified ?? Infinity)
  return (
    <div role="group" aria-label={title} className="px-3 py-2">
      <div className="flex items-center gap-2">
        <span className="shrink-0 font-medium">{title}</span>
        {isNewer && (
          <span className="rounded-sm bg-primary px-1.5 text-xs text-primary-foreground">Newer</span>
        )}
        <span title={exactSize(file.size)} className="ml-auto shrink-0 tabular-nums">
          {formatSize(file.size)} · {file.modified === undefined ? 'time unknown' : exactDate(file.modified)}
        </span>
      </div>
      <p className="text-sm text-muted-foreground wrap-anywhere select-text">
        <bdi>{place}</bdi>: <bdi>{file.path}</bdi>
      </p>
    </div>
  )
}
