import { useEffect, useState } from 'react'

import { reportFailure } from '@/ui/notices'
import { byName } from '@/ui/words'

import { useVault } from '../records/vault-store'
import { rememberedLogins } from './remembered-logins'
import { signInIdOf } from './sign-in-id'
import { useHosts } from './store'

/**
 * The names of the identities and of all hosts but one that sign in with one of these entries, directly or through an
 * identity.
 */
export function useUsers(ids: readonly string[], exceptHostId?: string) {
  const hosts = useHosts(state => state.hosts)
  const entries = useVault(state => state.entries)
  const [remembered, setRemembered] = useState<ReadonlyMap<string, string>>(new Map())

  useEffect(() => {
    rememberedLogins().then(setRemembered, reportFailure('Could not read which hosts use it'))
  }, [])

  const identities = [...entries.values()].filter(({ sshKeyId }) => sshKeyId && ids.includes(sshKeyId))
  const used = new Set<string | undefined>([...ids, ...identities.map(({ entryId }) => entryId)])
  return {
    identities: identities.map(({ label }) => label).toSorted(byName),
    hosts: [...hosts.values()]
      .filter(
        host => host.id !== exceptHostId && (used.has(signInIdOf(host)) || used.has(remembered.get(host.id))),
      )
      .map(({ name }) => name)
      .toSorted(byName),
  }
}
