import { ArrowRightLeft, CircleAlert } from 'lucide-react'

import { useSubscription } from '@/bridge'
import { Button } from '@/ui/button'
import { DialogClose, DialogTitle, DialogWindow } from '@/ui/dialog'
import { Popover } from '@/ui/popover'
import { counted } from '@/ui/words'

import { LoginCard } from '../connecting/login-card'
import { HostForwards } from './host-forwards'
import { answerLogin, followTunnels, stopHost, useTunnels } from './store'

/** Stands in the title bar once a host has been used for forwards. */
export function TunnelsPopover() {
  const { running, used } = useTunnels()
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
      <LoginDialog />
    </>
  )
}

/** Asks for the login that a start of forwards lacks, as those have no pane in which to ask. */
function LoginDialog() {
  const waiting = useTunnels(({ waiting }) => waiting)
  if (!waiting) return null
  const cancel = () => answerLogin(undefined)
  return (
    <DialogWindow
      open
      onOpenChange={cancel}
      aria-describedby={undefined}
      onOpenAutoFocus={event => {
        event.preventDefault()
        ;(event.target as Element).querySelector<HTMLElement>('[data-pane-focus]')?.focus()
      }}
      className="w-120 flex-col gap-4 overflow-y-auto px-6 py-5"
    >
      <header className="flex items-start justify-between gap-2">
        <DialogTitle>
          Sign in to <bdi>{waiting.asked.host.name}</bdi>
        </DialogTitle>
        <DialogClose />
      </header>
      <LoginCard asked={waiting.asked} onSignIn={answerLogin} onCancel={cancel} />
    </DialogWindow>
  )
}
