import { useEffect, type DependencyList } from 'react'

import type { Release } from './events'

/**
 * Subscribes while the component is shown. If the component goes before the subscription is made, that ends as soon as
 * it is.
 */
export function useSubscription(subscribe: () => Promise<Release>, dependencies: DependencyList) {
  useEffect(() => {
    const release = subscribe()
    return () => void release.then(release => release()).catch(() => {})
  }, dependencies)
}
