import type { ReactNode } from 'react'

import { classes } from '@/ui/classes'

import { WindowHeader } from './window-header'

/** Surrounds every screen that comes before the vault is open. A quiet one shows nothing but its content. */
export function SignInFrame({ isQuiet, children }: { isQuiet?: boolean; children: ReactNode }) {
  return (
    <div className="flex h-screen flex-col bg-background">
      <WindowHeader showTabs={false} showSyncIndicator={false} />
      <main className="relative flex min-h-0 grow flex-col overflow-y-auto">
        <div
          className={classes(
            'pointer-events-none absolute inset-0 bg-radial-[at_50%_0%] from-card to-background transition-opacity duration-(--duration-page-in)',
            isQuiet && 'opacity-0',
          )}
        />
        <div className="relative m-auto w-full max-w-116 p-6 short:py-4">{children}</div>
      </main>
    </div>
  )
}
