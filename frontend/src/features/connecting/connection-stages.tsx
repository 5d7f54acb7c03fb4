import { Check, CircleAlert } from 'lucide-react'
import type { ReactNode } from 'react'

import { Button } from '@/ui/button'
import { EmptyState } from '@/ui/empty-state'
import { reportFailure } from '@/ui/notices'
import { Spinner } from '@/ui/spinner'

import { useConnectionStore } from '../session/connections'
import { closePane } from '../session/tab-actions'
import type { Tab } from '../session/types'
import type { Connector } from './connector'
import { LoginCard } from './login-card'
import { useLogins } from './logins'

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
  const isAsked = useLogins(({ asked }) => tab.id in asked)
  if (isAsked) return <LoginCard tab={tab} signIn={connector.signIn} onCancel={() => closePane(tab)} />
  if (tab.status === 'connecting') return <Connecting tab={tab} />
  if (tab.status !== 'error') return children
  return (
    <EmptyState
      icon={CircleAlert}
      title={`Could not connect to ${tab.title}`}
      text={tab.metadata.errorMessage}
      action={
        <>
          <Button onClick={() => closePane(tab)}>Close</Button>
          <Button
            variant="primary"
            autoFocus={isFocused}
            onClick={() => void connector.reconnect(tab).catch(reportFailure('Could not connect'))}
          >
            Try again
          </Button>
        </>
      }
    />
  )
}

function Connecting({ tab }: { tab: Tab }) {
  const route = useConnectionStore(({ connections }) => connections[tab.id]?.jumpRoute)
  const words = { connecting: 'connecting', verified: 'signing in', signedIn: 'signed in' }
  return (
    <div className="m-auto flex w-80 flex-col gap-4">
      <h2 className="text-base font-semibold">
        Connecting to <bdi>{tab.title}</bdi>
      </h2>
      <ol aria-label="Route" className="flex flex-col gap-2">
        {(route ?? [{ hostId: '', hostName: tab.title, stage: 'connecting' as const }]).map(
          ({ hostId, hostName, stage }) => (
            <li key={hostId} className="flex items-center gap-2">
              {stage === 'signedIn' ? (
                <Check size={16} className="text-success-mark" aria-hidden />
              ) : (
                <Spinner />
              )}
              <bdi className="grow truncate">{hostName}</bdi>
              <span className="text-sm text-muted-foreground">{words[stage]}</span>
            </li>
          ),
        )}
      </ol>
      <Button className="self-end" onClick={() => closePane(tab)}>
        Cancel
      </Button>
    </div>
  )
}
