import { ArrowRightLeft, CircleAlert } from 'lucide-react'

import { useSubscription } from '@/bridge'
import { Button } from '@/ui/button'
import { Popover } from '@/ui/popover'
import { counted } from '@/ui/words'

import { LoginDialog } from '../connecting/login-dialog'
import { HostForwards } from './host-forwards'
import { answerLogin, followTunnels, stopHost, useTunnels } from './store'

/** Stands in the title bar once a host has been used for forwards. */
export function TunnelsPopover() {
  const { running, used, waiting } = useTunnels()
  const [question] = waiting
  useSubscription(followTunnels, [])
  const hostIds = Object.keys(used)
  if (hostIds.length === 0) return null

  const ports = running.flatMap(({ forwards }) => forwards)
  const count = counted(ports.length, 'port')
  const hasTrouble =
    running.some(({ state }) => state === 'lost' || state === 'reconnecting') ||
    ports.some(({ error }) => error) ||
    Object.values(used).some(({ error, failed }) => error || failed.length > 0)
  return (
    <>
      <Popover
        label="Port forwarding"
        className="flex max-h-(--radix-popover-content-available-height) w-104 flex-col"
        trigger={
          <Button
            variant="ghost"
            icon={ArrowRightLeft}
            aria-label={`Port forwarding, ${count}${hasTrouble ? ', with errors' : ''}`}
            className="font-normal! tabular-nums"
          >
            {count}
            {hasTrouble && <CircleAlert size={14} className="text-destructive-mark" aria-hidden />}
          </Button>
        }
      >
        <header className="flex h-12 shrink-0 items-center justify-between pr-2 pl-4">
          <h2 className="font-semibold">Port forwarding</h2>
          {/* The button stays when nothing runs any more, and so keeps the focus. */}
          <Button
            variant="ghost"
            aria-disabled={running.length === 0}
            className="aria-disabled:opacity-50"
            onClick={() => running.forEach(({ hostId }) => stopHost(hostId))}
          >
            Stop all
          </Button>
        </header>
        <div className="overflow-y-auto">
          {hostIds.map(hostId => (
            <HostForwards key={hostId} hostId={hostId} />
          ))}
        </div>
      </Popover>
      {question && (
        <LoginDialog
          key={question.id} // what was typed for one host must not stand in the question about the next
          asked={question.asked}
          onSignIn={answerLogin}
          onCancel={() => answerLogin(undefined)}
        />
      )}
    </>
  )
}
