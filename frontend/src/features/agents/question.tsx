import { TriangleAlert } from 'lucide-react'
import { useEffect, useId, useRef, useState, type ReactNode } from 'react'

import { callCommand } from '@/bridge'
import type { AgentsSnapshot, ApprovalRequest } from '@/bridge/commands.gen'
import { memberOf } from '@/bridge/readers'
import { Button } from '@/ui/button'
import { Field, PasswordInput } from '@/ui/field'
import { RootMark } from '@/ui/root-mark'
import { useDialogState } from '@/ui/use-dialog-state'
import { counted } from '@/ui/words'

import { addressText } from '../hosts/address'
import { PromptDialog } from '../prompts/prompt-dialog'
import { useSessionStore } from '../session/store'
import { AgentText } from './agent-text'
import { RevokeDialog } from './revoke-dialog'
import { closeQuestion, useAgents } from './store'
import { TerminalLine } from './terminal-line'

const kinds: Record<ApprovalRequest['kind'], { wish: string; detail: string }> = {
  command: { wish: 'wants to run a command', detail: 'Command' },
  terminalInput: { wish: 'wants to type into a terminal', detail: 'Keys' },
  writeFile: { wish: 'wants to write a file', detail: 'File' },
  sudoPassword: { wish: "needs sudo's password", detail: 'To act as root on' },
}

const purposes: Partial<Record<NonNullable<ApprovalRequest['action']>, string>> = {
  listDirectory: 'To list this folder as root',
  readFile: 'To read this file as root',
  writeFile: 'To write this file as root',
}

/** Asks whether an agent may do something. It mounts anew for each question, so that a late click answers no other. */
export default function Question({ id }: { id: string }) {
  const state = useAgents(({ state }) => state)
  const request = state?.approvals.find(open => open.id === id)
  return state && request ? <Asking state={state} request={request} /> : null
}

function Asking({ state, request }: { state: AgentsSnapshot; request: ApprovalRequest }) {
  const { id, kind, agentName, detail, typedBefore, rule, action } = request
  const wantsPassword = kind === 'sudoPassword'
  const password = useRef<HTMLInputElement>(null)
  const wideningId = useId()
  const { error, handleSubmit } = useDialogState({ isOpen: true, onDone: () => closeQuestion(id) })
  const [isRevoking, setRevoking] = useState(false)
  const [hasTerminalChanged, setTerminalChanged] = useState(false)
  // An agent can choose when the program ends for which it asks to type.
  const mayReachShell = hasTerminalChanged && detail.includes('⏎')

  const answer = (answer: 'once' | 'always' | 'deny') =>
    void handleSubmit(() => callCommand('agents_answer_approval', { id, answer }))
  const sendPassword = () => {
    const field = password.current!
    const { value } = field
    if (!value) return field.focus()
    field.value = ''
    void handleSubmit(() => callCommand('agents_answer_password', { id, password: value }))
  }

  return (
    <PromptDialog
      className="w-160!"
      subject={mayReachShell}
      title={
        <>
          <bdi>{agentName}</bdi> {kinds[kind].wish}
        </>
      }
      description={<Place request={request} />}
      error={error}
      cancelLabel="Deny"
      onCancel={() => answer('deny')}
      {...(wantsPassword && { field: password, onSubmit: sendPassword })}
      note={
        <>
          {state.approvals.length > 1 && (
            <span className="font-medium text-foreground">1 of {state.approvals.length}</span>
          )}
          <TimeLeft until={request.expiresAt} />
          {/* Offered here too: an agent that asks without end would keep the person from the settings. */}
          <button type="button" className="underline hover:text-foreground" onClick={() => setRevoking(true)}>
            Revoke key…
          </button>
        </>
      }
      accept={
        wantsPassword ? (
          <Button type="submit" variant="primary">
            Allow
          </Button>
        ) : (
          <>
            {rule && (
              <Button aria-describedby={wideningId} onClick={() => answer('always')}>
                Always allow this
              </Button>
            )}
            <Button variant="primary" onClick={() => answer('once')}>
              Allow once
            </Button>
          </>
        )
      }
    >
      <AgentText
        label={(action && purposes[action]) ?? kinds[kind].detail}
        text={detail}
        isKeys={kind === 'terminalInput'}
      />
      {request.terminalId && <TabOfKeys id={request.terminalId} onChange={() => setTerminalChanged(true)} />}
      {/* Also when the terminal shows it: what that shows can change at any time, and would move the buttons. */}
      {typedBefore && <AgentText label="Typed before, and can still run" text={typedBefore} isKeys isSmall />}
      {mayReachShell && (
        <Warning>
          The terminal has changed since you were asked. If a program has ended there, a shell gets these keys
          now, and runs each line as a command.
        </Warning>
      )}
      {kind === 'terminalInput' && canRunUnread(request) && (
        <Warning>
          Some of these keys can change the line or bring back an earlier command, and run it unread.
        </Warning>
      )}
      {/* No warning: in most languages nearly every line has such characters, and people would stop reading warnings. */}
      {kind === 'terminalInput' && hasLongCharacters(detail) && (
        <p className="shrink-0 text-sm text-muted-foreground">
          On a server without UTF-8, characters such as “é” act as keys: they can change the line and run it
          unread.
        </p>
      )}
      {kind === 'writeFile' && <Content request={request} />}
      {request.reason === 'filesNotShared' && (
        <Warning>
          This command can show what agents may not read: this server's files aren't shared with them.
        </Warning>
      )}
      {/* Doesn't repeat the command: a long one would push the rest of this out of sight. */}
      {rule && (
        <p id={wideningId} className="shrink-0 text-sm text-muted-foreground wrap-anywhere">
          If you always allow it, all agents may run it on {reachOf(state, request)}
        </p>
      )}
      {wantsPassword && canSetTraps(state, request.hostId) && (
        <Warning>
          Agents run commands on this server without a question. One could have put a trap in sudo's place,
          and read what you enter. Enter it only for an agent that you trust with root.
        </Warning>
      )}
      {wantsPassword && (
        <Field
          label={request.username ? `Password of ${request.username}` : 'Password'}
          hint="velith gives it to sudo alone. Agents can read all files here then, until their connection ends."
          error={request.wrongPassword ? 'sudo did not accept the password.' : undefined}
        >
          <PasswordInput ref={password} />
        </Field>
      )}
      {isRevoking && (
        <RevokeDialog id={request.agentId} name={agentName} onClose={() => setRevoking(false)} />
      )}
    </PromptDialog>
  )
}

/**
 * Names the tab of the terminal, and shows what is there: an agent can have several on one server, and one of them can be
 * a root shell.
 */
function TabOfKeys({ id, onChange }: { id: string; onChange: () => void }) {
  const sessionId = useAgents(({ state }) => state?.terminals.find(one => one.terminalId === id)?.sessionId)
  const tab = useSessionStore(({ getTabs }) => getTabs().find(tab => tab.sshSessionId === sessionId))
  const root = useSessionStore(({ getPaneRoot }) => tab && getPaneRoot(tab.id))
  const isHere = useSessionStore(
    ({ getWindowOf, getCurrentWindow }) => root && getWindowOf(root.id) === getCurrentWindow(),
  )
  if (!tab) return null
  return (
    <>
      <p>
        Into the tab <bdi className="font-medium">{tab.title}</bdi>
        {root?.panes?.name && (
          <>
            {' '}
            in <bdi className="font-medium">{root.panes.name}</bdi>
          </>
        )}
      </p>
      {isHere ? (
        <TerminalLine sessionId={sessionId!} onChange={onChange} />
      ) : (
        <Warning>
          This tab is in another window. Look there first: the keys can complete what is typed already.
        </Warning>
      )}
    </>
  )
}

/**
 * What can fetch an earlier command: an arrow, Tab or another key but Ctrl+C, D, L and Z, and a shell's signs for its
 * history, as in "!12" or "^old^new".
 */
const fetching = /⇥|\^(?![CDLZ])[@-_]|![^\s=("']|^(?:\^(?![@-_])|⟨U\+005E⟩)/

/**
 * What can run a line without Enter: Ctrl+O, which also fetches the next one, and the keys that begin with Escape, but for
 * the arrows and their neighbours. In bash, Alt+1 and Alt+# make a comment a command again and run it, and some shells
 * know Enter by a sequence too (ESC [ 13 u).
 */
const running = /\^O|\^\[(?!$|[[O][A-DFH]|\[\d~)/

/** Whether these keys, with those typed before, can run what they don't show. */
function canRunUnread({ typedBefore = '', detail }: ApprovalRequest) {
  const line = typedBefore.slice(typedBefore.lastIndexOf('⏎') + 1) + detail
  const entered = line.split('⏎').slice(0, -1)
  return running.test(line) || entered.some(keys => fetching.test(keys))
}

/**
 * Whether there are characters of several bytes. A shell whose locale isn't a UTF-8 one takes each of these bytes for a
 * key with Alt: "È" deletes the word before it.
 */
const hasLongCharacters = (keys: string) => /[^ -~]/.test(keys.replace(/[⏎⇥⌫]|⟨(?:U\+005E|\d+ blanks)⟩/g, ''))

/** What the agent would write. Only text has a preview, and "…" ends one that shows no more than the start. */
function Content({ request: { preview, size, append } }: { request: ApprovalRequest }) {
  const what = `${append ? 'Added to the end of the file' : 'Replaces what the file holds'}: ${counted(size ?? 0, 'byte')}`
  if (preview === undefined) return <Warning>{what}. It isn't text, and can't be shown.</Warning>
  const isStart = preview.endsWith('…')
  return (
    <>
      <AgentText label={what} text={preview} isStart={isStart} />
      {isStart && <Warning>You see only the start. What follows isn't shown, and is written too.</Warning>}
    </>
  )
}

const Warning = ({ children }: { children: ReactNode }) => (
  <p className="flex gap-2">
    <TriangleAlert size={16} className="mt-0.5 shrink-0 text-warning-mark" aria-hidden />
    <span>{children}</span>
  </p>
)

/** The server in question. The address is the request's own: by now the host's record may name another one. */
const Place = ({ request: { hostName, address, username, asRoot } }: { request: ApprovalRequest }) => (
  <span className="flex flex-wrap items-center gap-x-2">
    <bdi className="font-medium text-foreground">{hostName}</bdi>
    {address && (
      <bdi className="font-terminal text-sm select-text">
        {addressText({ ...address, host: address.hostname, username: username ?? address.username })}
      </bdi>
    )}
    {asRoot && <RootMark />}
  </span>
)

/** Where "Always allow" would hold: the rule is added to the share that applies, which can be a whole folder's. */
function reachOf({ resolved, folders }: AgentsSnapshot, { hostId, hostName }: ApprovalRequest): ReactNode {
  const source = memberOf(resolved, hostId)?.source
  if (source?.kind !== 'folder') return <bdi>{hostName}</bdi>
  return (
    <strong className="font-medium text-foreground">
      every server in <bdi>{memberOf(folders, source.folderId)?.label.name}</bdi>
    </strong>
  )
}

/**
 * Whether agents can put a trap in sudo's place here: whoever runs commands as a user can change what that user's
 * shell starts. The suggested rules allow only commands that read.
 */
function canSetTraps({ resolved, suggestedRules }: AgentsSnapshot, hostId: string) {
  const { commands = 'ask', rules = [] } = memberOf(resolved, hostId)?.effective ?? {}
  return (
    commands === 'full' || (commands === 'allowlist' && rules.some(rule => !suggestedRules.includes(rule)))
  )
}

function TimeLeft({ until }: { until: number }) {
  const [now, setNow] = useState(Date.now)
  useEffect(() => {
    const timer = setInterval(() => setNow(Date.now()), 1000)
    return () => clearInterval(timer)
  }, [])
  const seconds = Math.max(0, Math.floor((until - now) / 1000))
  return (
    <span role="timer" className="tabular-nums">
      {`${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, '0')} left`}
    </span>
  )
}
