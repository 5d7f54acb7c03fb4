import { useEffect, type DependencyList } from 'react'

import type { Release } from './events'

/** Keeps a subscription while the component is shown, also when it goes before the subscription stands. */
export function useSubscription(subscribe: () => Promise<Release>, dependencies: DependencyList) {
  useEffect(() => {
    const release = subscribe()
    return () => void release.then(release => release()).catch(() => {})
  }, dependencies)
}
