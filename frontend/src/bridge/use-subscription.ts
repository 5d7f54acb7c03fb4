import { useEffect, type DependencyList } from 'react'

import type { Release } from './events'

/**
 * Subscribes while the component is shown. If the component is removed before the subscription is made, the
 * subscription ends as soon as it has been made.
 */
export function useSubscription(subscribe: () => Promise<Release>, dependencies: DependencyList) {
  useEffect(() => {
    const release = subscribe()
    return () => void release.then(release => release()).catch(() => {})
  }, dependencies)
}
