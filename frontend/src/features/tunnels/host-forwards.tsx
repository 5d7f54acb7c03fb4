import { CircleStop, Play, RotateCw, SquareTerminal, X } from 'lucide-react'

import type { ForwardSpec } from '@/bridge/commands.gen'
import { memberOf } from '@/bridge/readers'
import { IconButton } from '@/ui/button'
import { classes } from '@/ui/classes'
import { CutText } from '@/ui/cut-text'
import { ErrorLine } from '@/ui/error-line'
import { Tooltip } from '@/ui/tooltip'

import { stickyNote } from '../hosts/host-choices'
import { useHosts } from '../hosts/store'
import { StatusMark } from '../session/status-mark'
import {
  canStart,
  forwardsOf,
  isSticky,
  reconnectHost,
  removeHost,
  routeText,
  startForwards,
  stopForward,
  stopHost,
  useTunnels,
} from './store'

const marks = {
  connecting: 'connecting',
  reconnecting: 'connecting',
  open: 'connected',
  lost: 'error',
  failed: 'error',
  stopped: 'disconnected',
} as const

/** A host with all its forwards, those that run and those that could. */
export function HostForwards({ hostId }: { hostId: string }) {
  const host = useHosts(({ hosts }) => hosts.get(hostId))
  const live = useTunnels(({ running }) => running.find(tunnels => tunnels.hostId === hostId))
  const outcome = useTunnels(({ used }) => memberOf(used, hostId))
  const name = host?.name ?? live?.hostName ?? 'Deleted host'
  const state = live?.state ?? (outcome?.error ? 'failed' : 'stopped')
  const stored = host ? forwardsOf(host) : []
  const running = new Map(live?.forwards.map(forward => [forward.id, forward]))
  // A forward that runs shows as it runs, also when its record has been changed or deleted since. If only its name
  // was changed, the new one shows.
  const forwards = new Map<string, ForwardSpec>([
    ...stored.map(forward => [forward.id, forward] as const),
    ...running,
  ])

  return (
    <section aria-label={name} className="border-t border-input py-2 pr-2 pl-4">
      <div className="flex h-8 items-center gap-2">
        <StatusMark status={marks[state]} />
        <CutText className="font-medium">{name}</CutText>
        <span className="grow text-sm text-muted-foreground">{state}</span>
        <div className="flex">
          {host && state === 'lost' && (
            <IconButton label={`Reconnect ${name}`} icon={RotateCw} onClick={() => reconnectHost(host)} />
          )}
          <IconButton label={`Remove ${name} from the list`} icon={X} onClick={() => removeHost(hostId)} />
          <StartOrStop
            name={name}
            isRunning={live !== undefined}
            onStart={
              host && stored.some(forward => canStart(host, forward)) ? () => startForwards(host) : undefined
            }
            onStop={() => stopHost(hostId)}
          />
        </div>
      </div>
      <ErrorLine>{live ? live.error : outcome?.error}</ErrorLine>
      <ul className="pl-4">
        {[...forwards.values()].map(forward => {
          const { id, localPort } = forward
          const status = running.get(id)
          const record = stored.find(forward => forward.id === id)
          const isChanged = record !== undefined && routeText(record) !== routeText(forward)
          const sticks = status?.sticksToSession ?? (host && isSticky(host, forward))

          return (
            <li key={id}>
              <div className="flex h-8 items-center gap-2">
                <CutText
                  className={classes(
                    'max-w-56 shrink-0 font-terminal text-sm select-text',
                    !status && 'text-muted-foreground',
                  )}
                >
                  {routeText(forward)}
                </CutText>
                <CutText className="grow text-sm text-muted-foreground">
                  {(isChanged ? forward : (record ?? forward)).name ?? ''}
                </CutText>
                {sticks && (
                  <Tooltip text={stickyNote}>
                    <SquareTerminal
                      size={14}
                      role="img"
                      aria-label={stickyNote}
                      className="shrink-0 text-muted-foreground"
                    />
                  </Tooltip>
                )}
                <StartOrStop
                  name={`port ${localPort}`}
                  isRunning={status !== undefined}
                  onStart={host && canStart(host, forward) ? () => startForwards(host, [forward]) : undefined}
                  onStop={() => stopForward(hostId, id)}
                />
              </div>
              {isChanged && (
                <p className="text-sm wrap-anywhere text-muted-foreground">
                  Changed to {routeText(record)}. Stop and start it to lead there.
                </p>
              )}
              <ErrorLine>
                {status ? status.error : outcome?.failed.find(failure => failure.id === id)?.message}
              </ErrorLine>
            </li>
          )
        })}
      </ul>
    </section>
  )
}

/** One button starts and stops, so that it keeps the focus. */
function StartOrStop({
  name,
  isRunning,
  onStart,
  onStop,
}: {
  name: string
  isRunning: boolean
  onStart: (() => void) | undefined
  onStop: () => void
}) {
  return isRunning ? (
    <IconButton label={`Stop ${name}`} icon={CircleStop} onClick={onStop} />
  ) : (
    <IconButton label={`Start ${name}`} icon={Play} disabled={!onStart} onClick={onStart} />
  )
}
