import type { ReactNode } from 'react'

import { SignInFrame } from '../sign-in-frame'
import { useStartupSplashStore } from '../startup-splash'
import { BrandMark } from '@/ui/brand-mark'
import { classes } from '@/ui/classes'

import { phaseOf, phases, useLoadingStore } from '@/features/account/loading-store'
import { UpdateNotice } from '@/features/updates/update-notice'

/** What shows while the vault opens: velith's logo and the progress, or a `screen` that waits for the person. */
export function UnlockScreen({
  quiet,
  screen,
  phase,
  statusText,
}: {
  quiet: boolean
  screen?: ReactNode
  /** Shows the phases of opening the vault above `screen`. A screen that is about something else has none. */
  phase?: 'waiting' | 'working'
  /** A text in place of the phases. */
  statusText?: string
}) {
  const isWriting = useStartupSplashStore(({ writing }) => writing)
  if (screen && !isWriting)
    return (
      <SignInFrame>
        <BrandMark data-brand-mark className="mx-auto mb-6 block size-16 short:mb-3 short:size-10" />
        {phase && <Phases isWaiting={phase === 'waiting'} className="mb-6" />}
        {screen}
        <UpdateNotice />
      </SignInFrame>
    )
  return (
    <SignInFrame isQuiet={quiet || isWriting}>
      {/* At the place where the start-up mark is drawn, so that this mark takes over without a move. */}
      <BrandMark data-brand-mark className="mx-auto block size-24" />
      {!quiet && !statusText && <Phases className="fades-in absolute inset-x-0 top-full" />}
      {!quiet && statusText && (
        <p
          role="status"
          className="fades-in absolute inset-x-0 top-full text-center text-sm text-muted-foreground"
        >
          {statusText}
        </p>
      )}
    </SignInFrame>
  )
}

function Phases({ isWaiting, className }: { isWaiting?: boolean; className: string }) {
  const { progress, statusText, isNew } = useLoadingStore()
  const { done, label } = isWaiting
    ? { done: 1, label: 'Waiting for your password' }
    : phaseOf(progress, isNew)
  return (
    <div className={classes('flex flex-col items-center gap-1 text-sm text-muted-foreground', className)}>
      <div
        role="progressbar"
        aria-label="Opening the vault"
        aria-valuenow={done}
        aria-valuemax={phases.length}
        aria-valuetext={isWaiting ? label : statusText}
        className="flex gap-1"
      >
        {phases.map((name, i) => (
          <span key={name} className="flex w-16 flex-col items-center gap-1 text-xs">
            {name}
            <span
              className={classes(
                'h-1 w-full rounded-full transition-colors duration-(--duration-slow)',
                i < done ? 'bg-primary' : 'bg-input',
              )}
            />
          </span>
        ))}
      </div>
      <p role="status">{label}</p>
    </div>
  )
}
