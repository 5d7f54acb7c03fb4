import { Check, Circle, CircleAlert, TriangleAlert, Unplug } from 'lucide-react'
import { useRef, useState, type ReactNode } from 'react'

import { reasonOf } from '@/bridge'
import { isAboutLogin, needsOtherIdentity } from '@/bridge/failure-texts'
import { Button } from '@/ui/button'
import { CutText } from '@/ui/cut-text'
import { EmptyState } from '@/ui/empty-state'
import { focusPageNext } from '@/ui/focus'
import { reportFailure } from '@/ui/notices'
import { Spinner } from '@/ui/spinner'

import { fullName } from '../hosts/full-name'
import { HostDialog } from '../hosts/host-dialog'
import { routeOf } from '../hosts/route'
import { useHosts } from '../hosts/store'
import type { Host } from '../hosts/types'
import { pause } from '../prompts/quiet-keys'
import { usePrompts } from '../prompts/store'
import { agentOpening } from '../session/agent-tabs'
import { useConnectionStore } from '../session/connections'
import { useKeepsFocus } from '../session/focus'
import { statusOf } from '../session/status-mark'
import { closePane } from '../session/tab-actions'
import type { Tab } from '../session/types'
import { hostOfFailure } from './attempts'
import type { Connector } from './connector'
import { LoginCard } from './login-card'
import { ReconnectAll } from './reconnect-all'
import { askForLogin, useLogins } from './logins'
import { canWrite } from '../account/team-store'

/** What a tab shows on the way to its host; its children once it has a session. */
export function ConnectionStages({
  tab,
  connector,
  isFocused,
  children,
}: {
  tab: Tab
  connector: Connector
  isFocused: boolean
  children: ReactNode
}) {
  const asked = useLogins(({ asked }) => asked[tab.id])
  const host = useHosts(({ hosts }) => (tab.hostId ? hosts.get(tab.hostId) : undefined))
  const lastKey = useRef(-Infinity)
  // A terminal's last session has left its text, and a file session its folder.
  const hasContent = tab.type === 'ssh' ? tab.metadata.followedSessionId : tab.sftpSessionId
  const cancel = () => {
    if (hasContent) connector.abandon(tab).catch(reportFailure('Could not cancel'))
    else closePane(tab)
  }
  useKeepsFocus(isFocused, [asked])
  if (asked)
    return (
      <Stage title="Sign in to" name={fullName(asked.host)}>
        <OpeningAgent tabId={tab.id} isJumpHost={asked.host.id !== asked.target.id} />
        <LoginCard
          asked={asked}
          isUnexpected={performance.now() - lastKey.current < pause}
          onSignIn={login => void connector.signIn(tab.id, login)}
          onCancel={cancel}
        />
      </Stage>
    )
  const noteKey = () => void (lastKey.current = performance.now())
  if (tab.status === 'connecting')
    return <Connecting tab={tab} host={host} onKeyDown={noteKey} onCancel={cancel} />
  if (tab.status === 'error') return <Failed tab={tab} host={host} connector={connector} />
  return children
}

const Stage = ({ title, name, children }: { title: string; name: string; children: ReactNode }) => (
  <div className="m-auto flex w-88 max-w-full flex-col gap-4 p-4">
    <h2 className="text-lg font-semibold">
      <CutText className="block">{`${title} ${name}`}</CutText>
    </h2>
    {children}
  </div>
)

/** Somebody who finds the tab would take it for their own, and sign an agent in. */
function OpeningAgent({ tabId, isJumpHost }: { tabId: string; isJumpHost: boolean }) {
  const name = agentOpening(tabId)
  if (!name) return null
  return (
    <p className="flex gap-2 wrap-anywhere">
      <TriangleAlert size={16} className="mt-0.5 shrink-0 text-warning-mark" aria-hidden />
      <span>
        The AI agent <bdi className="font-medium">{name}</bdi> has opened this tab.
        {!isJumpHost && ' If you sign in, agents work on the server as the user that you enter.'}
      </span>
    </p>
  )
}

const stageWords = { connecting: 'connecting', verified: 'signing in', signedIn: 'signed in' }

/** Lists all hosts of the route at once, also those that the connection hasn't reached yet. */
function Connecting({
  tab,
  host,
  onKeyDown,
  onCancel,
}: {
  tab: Tab
  host: Host | undefined
  onKeyDown: () => void
  onCancel: () => void
}) {
  const hosts = useHosts(({ hosts }) => hosts)
  const { connectionId, jumpRoute = [] } = useConnectionStore(({ connections }) => connections[tab.id]) ?? {}
  const isAboutKey = usePrompts(({ prompts }) =>
    prompts.some(prompt => prompt.connectionId === connectionId && prompt.about === 'hostKey'),
  )
  const route = host ? routeOf(host, hosts) : []
  return (
    <Stage title="Connecting to" name={host ? fullName(host) : tab.title}>
      {/* Keystrokes that were meant for the shell must not press "Cancel". */}
      <ol
        aria-label="Route"
        tabIndex={-1}
        data-pane-focus
        onKeyDown={onKeyDown}
        className="flex flex-col gap-2 outline-none"
      >
        {route.map((id, i) => {
          const stage = jumpRoute.find(({ hostId }) => hostId === id)?.stage ?? (i === 0 && 'connecting')
          return (
            <li key={id} className="flex items-center gap-2">
              {!stage && <Circle size={16} className="shrink-0 p-0.5 text-muted-foreground" aria-hidden />}
              {stage === 'signedIn' && <Check size={16} className="shrink-0 text-success-mark" aria-hidden />}
              {stage && stage !== 'signedIn' && <Spinner />}
              <CutText className="grow">{hosts.get(id)?.name ?? 'Unknown host'}</CutText>
              <span className="shrink-0 text-sm text-muted-foreground">
                {stage && (stage === 'connecting' && isAboutKey ? 'checking its key' : stageWords[stage])}
              </span>
            </li>
          )
        })}
      </ol>
      <Button className="self-end" onClick={onCancel}>
        Cancel
      </Button>
    </Stage>
  )
}

function Failed({ tab, host, connector }: { tab: Tab; host: Host | undefined; connector: Connector }) {
  const [isEditing, setEditing] = useState(false)
  const endEditing = () => {
    focusPageNext()
    setEditing(false)
  }
  const { errorMessage } = tab.metadata
  const hasFailed = statusOf(tab) === 'error'
  // Where a jump host took no login, that one has to be edited.
  const atFault = host && isAboutLogin(errorMessage ?? '') ? hostOfFailure(host, errorMessage ?? '') : host
  const remedy =
    host && needsOtherIdentity(errorMessage ?? '')
      ? {
          label: 'Choose an identity',
          start: () => askForLogin(tab.id, { host: hostOfFailure(host, errorMessage ?? ''), target: host }),
        }
      : { label: 'Try again', start: () => connector.reconnect(tab) }
  return (
    <>
      <EmptyState
        icon={hasFailed ? CircleAlert : Unplug}
        title={
          <>
            {hasFailed ? 'Could not connect to' : 'Not connected to'}{' '}
            <bdi>{host ? fullName(host) : tab.title}</bdi>
          </>
        }
        text={errorMessage && <bdi>{reasonOf(errorMessage)}</bdi>}
        action={
          <>
            <Button variant="ghost" onClick={() => closePane(tab)}>
              Close
            </Button>
            {atFault && canWrite(atFault.teamId) && (
              <Button onClick={() => setEditing(true)}>Edit host</Button>
            )}
            <ReconnectAll />
            <Button
              variant="primary"
              data-pane-focus
              onClick={() => void remedy.start().catch(reportFailure('Could not connect'))}
            >
              {remedy.label}
            </Button>
          </>
        }
      />
      {isEditing && atFault && (
        <HostDialog host={atFault} address={undefined} folderId={atFault.folderId} onClose={endEditing} />
      )}
    </>
  )
}
