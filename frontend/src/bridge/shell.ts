/** What the window puts on the page before its first script runs. */
export interface Shell {
  readonly label: string
  readonly platform: string
  /** A text for `args` is sent as it is, and the answer then comes as text too. */
  call(command: string, args?: object | string): Promise<unknown>
  register(handler: (message: never) => void): number
  unregister(id: number): void
  holdKeys(change: Promise<unknown>): void
}

declare global {
  interface Window {
    readonly __VELITH_SHELL__?: Shell
  }
}

export function insideShell(): boolean {
  return window.__VELITH_SHELL__ !== undefined
}

export function shell(): Shell {
  const shell = window.__VELITH_SHELL__
  if (!shell) throw new Error('This page runs outside of velith')
  return shell
}

/** Until `change` has settled, no key comes: what is typed meanwhile is meant for what it shows. */
export function holdKeys<T>(change: Promise<T>): Promise<T> {
  shell().holdKeys(change)
  return change
}
