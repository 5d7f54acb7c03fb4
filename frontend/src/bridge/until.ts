import type { StoreApi } from 'zustand'

/** Resolves once the store's state is as wanted, or after `patience` ms if that is given. */
export const until = <T>(
  store: Pick<StoreApi<T>, 'getState' | 'subscribe'>,
  holds: (state: T) => boolean,
  patience?: number,
) =>
  new Promise<void>(resolve => {
    const end = () => {
      release()
      clearTimeout(timer)
      resolve()
    }
    const look = () => holds(store.getState()) && end()
    const release = store.subscribe(look)
    const timer = patience === undefined ? undefined : setTimeout(end, patience)
    look()
  })
