// Who moves hosts without their sign-in goes on using it: it becomes a login that this device remembers.
import type { HostLogin } from '@/bridge/commands.gen'

import {
  approveLogins,
  loginOf,
  needsLogin,
  rememberedLogins,
  remembering,
  rememberingSignIns,
} from '../hosts/remembered-logins'
import { useHosts } from '../hosts/store'
import type { Host } from '../hosts/types'
import { eachOf, notingFollower, removingOverrides, type Statement } from '../records/records'
import type { Plan, PlannedEntry } from './plan'

export async function keepingOwnLogins({ wish, entries }: Plan): Promise<Statement[]> {
  if (!wish.isMove) return []
  const { hosts } = useHosts.getState()
  const logins = await rememberedLogins()
  const fromRecords: [Host, Host][] = []
  const ofCopies: HostLogin[] = []
  const keep = async ({ id, newId, adaptation }: PlannedEntry): Promise<Statement[]> => {
    const host = hosts.get(id)
    if (!host || !adaptation?.leavesSignIn) return []
    // The moved record now names the identity that this device remembered for the host. If that one had replaced the
    // record's own login, it is forgotten here: else it would override the record for ever.
    if (adaptation.changes) return needsLogin(host) ? [] : [removingOverrides('hostId', newId)]
    const asking: Host = { ...host, id: newId, authType: 'none' }
    const remembered = logins.get(id)
    // A password in the host's record is kept in any case, since no other record has it.
    if (!remembered || host.authType === 'password') fromRecords.push([host, asking])
    if (!remembered) return []
    if (id !== newId) ofCopies.push(loginOf(host, newId, remembered))
    return [await remembering(asking, remembered)]
  }
  const others = (await eachOf(entries, 8, keep)).flat()
  await approveLogins(ofCopies)
  const own = (await rememberingSignIns(fromRecords)).flatMap(({ hostId, statements }) => [
    ...statements,
    ...statements.flatMap(({ change }) => (change ? notingFollower(hostId, change.id) : [])),
  ])
  // If this device remembered a login for a host with a password, that login is stored last and stays the one in use.
  return [...own, ...others]
}
