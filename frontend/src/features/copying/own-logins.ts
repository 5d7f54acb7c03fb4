// Who moves hosts without their sign-in goes on using it: it becomes a login that this device remembers.
import { callCommand } from '@/bridge'

import { needsLogin, rememberedLogins, remembering } from '../hosts/remembered-logins'
import { useHosts } from '../hosts/store'
import type { Host } from '../hosts/types'
import { eachOf, inserting, removingOverrides, sealNew, type Statement } from '../records/records'
import type { Plan, PlannedEntry } from './plan'

const identityTable = 'cache_encrypted_identity'

export async function keepingOwnLogins({ wish, entries }: Plan): Promise<Statement[]> {
  if (!wish.isMove) return []
  const { hosts } = useHosts.getState()
  const logins = await rememberedLogins()
  const keep = async ({ id, newId, adaptation }: PlannedEntry): Promise<Statement[]> => {
    const host = hosts.get(id)
    if (!host) return []
    // Its record says by now what was remembered.
    if (wish.withSignIn) return adaptation?.changes ? [removingOverrides('hostId', newId)] : []
    const asking: Host = { ...host, id: newId, authType: 'none' }
    const remembered = logins.get(id) ?? (host.authType === 'identity' ? host.identityId : undefined)
    if (remembered) return [await remembering(asking, remembered)]
    const [identityId, adding] = await newIdentity(host)
    return adding ? [adding, await remembering(asking, identityId)] : []
  }
  return (await eachOf(entries, 8, keep)).flat()
}

/** An identity can't hold a security key. */
async function newIdentity(host: Host): Promise<[string, Statement?]> {
  const id = crypto.randomUUID()
  if (needsLogin(host) || host.authType === 'fido2Key') return [id]
  const { password } = await callCommand('host_get_data', { hostId: host.id, includePassword: true })
  const { name, username, authType, sshKeyId } = host
  const sealed = await sealNew(null, identityTable, id, {
    type: 'identity',
    label: `${username}@${name}`,
    username,
    ...(authType === 'publicKey' ? { sshKeyId } : { password }),
  })
  return [id, inserting(identityTable, id, sealed, { teamId: null })]
}
