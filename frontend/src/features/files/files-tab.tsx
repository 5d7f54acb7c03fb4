import { Unplug } from 'lucide-react'

import { Button } from '@/ui/button'
import { Parts } from '@/ui/cut-text'
import { reportFailure } from '@/ui/notices'

import { ConnectionStages } from '../connecting/connection-stages'
import { EnterMark } from '../connecting/enter-mark'
import { useLogins } from '../connecting/logins'
import { ConnectionBand } from '../connecting/connection-band'
import { ReconnectAll } from '../connecting/reconnect-all'
import { HostIcon } from '../hosts/host-icon'
import { useHosts } from '../hosts/store'
import type { Tab } from '../session/types'
import { localBrowser, remoteBrowser } from './browsers'
import { filesConnector } from './connect'
import { FilePane } from './file-pane'
import { useFileSessions, type FileSession } from '../sftp/store'
import { TwoSides } from './two-sides'

/** A tab or pane with a host's files beside those of this computer. */
export function FilesTab({ tab, isFocused }: { tab: Tab; isFocused: boolean }) {
  const session = useFileSessions(({ sessions }) => sessions[tab.sftpSessionId ?? ''])
  const isAsked = useLogins(({ asked }) => tab.id in asked)
  const local = localBrowser(tab)
  const server = session && remoteBrowser(tab.id)
  const reconnect = () => void filesConnector.reconnect(tab).catch(reportFailure('Could not connect'))

  return (
    <TwoSides
      local={local}
      server={session?.isLost ? undefined : server}
      serverName={tab.title}
      stage={`${tab.status} ${isAsked} ${session?.info.sessionId}`}
      isFocused={isFocused}
      needsPerson={isAsked || tab.status === 'error'}
      lostBand={session?.isLost && <LostBand isBusy={tab.status === 'connecting'} onReconnect={reconnect} />}
    >
      {toOtherSide => (
        <ConnectionStages tab={tab} connector={filesConnector} isFocused={isFocused}>
          {server && (
            <FilePane
              browser={server}
              other={session.isLost ? undefined : local}
              title={<ServerTitle session={session} />}
              session={session}
              band={
                session.isLost ? (
                  <LostBand takesEnter onReconnect={reconnect} />
                ) : (
                  <ConnectionBand tab={tab} />
                )
              }
              onReconnect={session.isLost ? reconnect : undefined}
              toOtherSide={toOtherSide}
            />
          )}
        </ConnectionStages>
      )}
    </TwoSides>
  )
}

function ServerTitle({ session: { hostId, hostName, info } }: { session: FileSession }) {
  const os = useHosts(({ hosts }) => hosts.get(hostId)?.os)
  return (
    <>
      <HostIcon os={os} />
      <span className="flex min-w-0" title={`${info.username}@${info.hostname}`}>
        <Parts>{hostName}</Parts>
      </span>
      {info.privilegeMode === 'standard' && (
        <bdi className="shrink-2 truncate text-sm font-normal text-muted-foreground">{info.username}</bdi>
      )}
    </>
  )
}

function LostBand({
  isBusy = false,
  takesEnter = false,
  onReconnect,
}: {
  isBusy?: boolean
  takesEnter?: boolean
  onReconnect: () => void
}) {
  return (
    <div
      role="alert"
      className="flex shrink-0 flex-wrap items-center justify-end gap-2 border-t border-border bg-card px-3 py-2 text-card-foreground"
    >
      <Unplug size={16} className="shrink-0 text-destructive-mark" aria-hidden />
      <span className="grow">The connection to the server was lost</span>
      <ReconnectAll />
      <Button
        variant="primary"
        busy={isBusy}
        aria-keyshortcuts={takesEnter ? 'Enter F5' : undefined}
        onClick={onReconnect}
      >
        Reconnect
        {takesEnter && <EnterMark />}
      </Button>
    </div>
  )
}
