import { useEffect, useState } from 'react'

import { reportFailure } from '@/ui/notices'

import { byName } from '@/ui/words'
import { rememberedLogins } from '@/features/hosts/remembered-logins'
import { useHosts } from '@/features/hosts/store'
import { useVault } from '@/features/records/vault-store'

/** The names of the hosts and identities that sign in with one of these entries, directly or through an identity. */
export function useUsers(ids: readonly string[]) {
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
      .filter(host =>
        [host.sshKeyId, host.fido2KeyId, host.identityId, remembered.get(host.id)].some(id => used.has(id)),
      )
      .map(({ name }) => name)
      .toSorted(byName),
  }
}
