import { ChevronDown, ChevronRight } from 'lucide-react'
import { memo, useMemo, useState, type KeyboardEvent } from 'react'

import { callCommand, errorText, listenEvent, paced, saveText, useSubscription } from '@/bridge'
import type { ActivityEntry } from '@/bridge/commands.gen'
import { Button } from '@/ui/button'
import { classes } from '@/ui/classes'
import { ConfirmDialog } from '@/ui/confirm-dialog'
import { Loading } from '@/ui/empty-state'
import { ErrorLine } from '@/ui/error-line'
import { reportFailure, toast } from '@/ui/notices'
import { RootMark } from '@/ui/root-mark'

import { currentUserId } from '../account/store'
import { AgentText, exactLook } from './agent-text'
import { listLook, Nothing, Part } from './lines'
import { actionNames } from './words'

const outcomes: Record<ActivityEntry['outcome'], { word: string; look: string }> = {
  allowed: { word: 'Allowed', look: 'bg-muted-foreground' },
  approved: { word: 'Approved', look: 'bg-success-mark' },
  denied: { word: 'Denied', look: 'bg-warning-mark' },
  refused: { word: 'Refused', look: 'bg-warning-mark' },
  failed: { word: 'Failed', look: 'bg-destructive-mark' },
}

const shortTime = new Intl.DateTimeFormat('en-GB', {
  day: 'numeric',
  month: 'short',
  hour: '2-digit',
  minute: '2-digit',
})
const wholeTime = new Intl.DateTimeFormat('en-GB', { dateStyle: 'medium', timeStyle: 'medium' })

export function Activity() {
  const [{ entries, error }, setRead] = useState<{ entries?: ActivityEntry[]; error?: string }>({})
  // The id of the account whose list was shown when somebody asked to clear it: no other's is cleared.
  const [clearingFor, setClearingFor] = useState<string>()
  const read = useMemo(
    () =>
      paced(() =>
        callCommand('agents_list_activity').then(
          entries => setRead({ entries }),
          failure => setRead({ error: errorText(failure) }),
        ),
      ),
    [],
  )
  useSubscription(() => listenEvent('agents://changed', read).finally(read), [])

  return (
    <Part
      title="Activity"
      actions={
        <>
          {error && <Button onClick={read}>Try again</Button>}
          {entries && entries.length > 0 && (
            <>
              <Button onClick={() => void save().catch(reportFailure('Could not export the activity'))}>
                Export
              </Button>
              <Button onClick={() => setClearingFor(currentUserId())}>Clear</Button>
            </>
          )}
        </>
      }
    >
      <ErrorLine>{error}</ErrorLine>
      {!entries && !error && <Loading />}
      {entries?.length === 0 && <Nothing title="Agents have done nothing yet" />}
      {entries && entries.length > 0 && <Rows entries={entries} />}
      {clearingFor && (
        <ConfirmDialog
          title="Clear the agents' activity?"
          description="This can't be undone."
          action="Clear activity"
          onConfirm={() => callCommand('agents_clear_activity', { expectedUserId: clearingFor })}
          onClose={() => setClearingFor(undefined)}
        />
      )}
    </Part>
  )
}

async function save() {
  // The list on the screen can be a moment old.
  const entries = await callCommand('agents_list_activity')
  const options = { title: 'Save the activity', defaultPath: 'velith-agent-activity.json' }
  const path = await saveText(`${JSON.stringify(entries, null, 2)}\n`, options)
  if (path) toast.success('Activity exported', { description: path })
}

/** The newest first. The list is one stop of the Tab key, and the arrows go through it. */
function Rows({ entries }: { entries: ActivityEntry[] }) {
  // React needs a key for each row. Entries have no id, and their places shift once the log is full.
  const counts = new Map<number, number>()
  const rows = entries.map(entry => {
    const number = counts.get(entry.at) ?? 0
    counts.set(entry.at, number + 1)
    return <Row key={`${entry.at} ${number}`} entry={entry} isFirst={entry === entries.at(-1)} />
  })
  return (
    <ul className={listLook} onKeyDown={step}>
      {rows.reverse()}
    </ul>
  )
}

function step(event: KeyboardEvent<HTMLElement>) {
  const buttons = [...event.currentTarget.querySelectorAll('button')]
  const at = buttons.indexOf(event.target as HTMLButtonElement)
  const to = { ArrowDown: at + 1, ArrowUp: at - 1, Home: 0, End: buttons.length - 1 }[event.key]
  if (at < 0 || to === undefined) return
  event.preventDefault()
  buttons[to]?.focus()
}

const Row = memo(
  function Row({ entry, isFirst }: { entry: ActivityEntry; isFirst: boolean }) {
    const { at, agentName, hostName, kind, detail, asRoot, outcome, exitCode, message, count } = entry
    const [isOpen, setOpen] = useState(false)
    const Chevron = isOpen ? ChevronDown : ChevronRight
    return (
      <li>
        <button
          type="button"
          aria-expanded={isOpen}
          tabIndex={isFirst ? 0 : -1}
          onClick={() => setOpen(!isOpen)}
          className="flex h-8 w-full items-center gap-2 px-2 text-left text-sm -outline-offset-2 hover:bg-accent"
        >
          <Chevron size={14} className="shrink-0 text-muted-foreground" aria-hidden />
          <span className="w-22 shrink-0 truncate text-muted-foreground tabular-nums">
            {shortTime.format(at)}
          </span>
          <bdi className="w-20 shrink-0 truncate">{agentName}</bdi>
          <bdi className="w-16 shrink-0 truncate">{hostName}</bdi>
          <span className="shrink-0 text-muted-foreground">{actionNames[kind]}</span>
          <span className={classes(exactLook, 'grow truncate')}>{detail.slice(0, 200)}</span>
          {count && <span className="shrink-0 text-muted-foreground tabular-nums">{count}×</span>}
          {asRoot && <RootMark />}
          <span className="flex w-18 shrink-0 items-center gap-1.5">
            <span className={classes('size-1.5 shrink-0 rounded-full', outcomes[outcome].look)} />
            {outcomes[outcome].word}
          </span>
        </button>
        {isOpen && (
          <div className="flex flex-col gap-2 px-3 pt-1 pb-3 text-sm wrap-anywhere select-text">
            <p>
              <bdi>{agentName}</bdi> on <bdi>{hostName}</bdi>, {wholeTime.format(at)}
              {exitCode !== undefined && `, exit code ${exitCode}`}
              {count && `: the last of ${count} tries that were refused for the same reason`}
            </p>
            {detail && (
              <AgentText
                label={entry.truncated ? `${actionNames[kind]} (only the start was kept)` : actionNames[kind]}
                text={detail}
                isKeys={kind === 'terminalInput'}
                className="max-h-60"
              />
            )}
            {message && <p className="whitespace-pre-line">{message}</p>}
          </div>
        )}
      </li>
    )
  },
  (a, b) => a.isFirst === b.isFirst && JSON.stringify(a.entry) === JSON.stringify(b.entry),
)
