import type { ReactNode } from 'react'

/** One step on the way to the open vault. */
export function AuthCard({
  title,
  text,
  children,
}: {
  title: ReactNode
  text?: ReactNode
  children?: ReactNode
}) {
  return (
    <section className="flex w-full flex-col gap-5 short:gap-3">
      <header className="flex flex-col gap-1 text-center">
        <h1 className="text-lg font-semibold wrap-anywhere">{title}</h1>
        {text && <p className="text-balance text-muted-foreground">{text}</p>}
      </header>
      {children}
    </section>
  )
}

/** The other ways that a step offers, in a line below it. The line keeps its height while they aren't known yet. */
export function OtherWays({ children }: { children: ReactNode }) {
  return (
    <nav
      aria-label="Other ways"
      className="flex min-h-5 items-center justify-center gap-5 text-sm text-muted-foreground *:rounded-sm *:hover:text-foreground"
    >
      {children}
    </nav>
  )
}
