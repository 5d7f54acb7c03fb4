// Who moves hosts without their sign-in goes on using it: it becomes a login that this device remembers.
import { needsLogin, rememberedLogins, remembering, rememberingSignIns } from '../hosts/remembered-logins'
import { useHosts } from '../hosts/store'
import type { Host } from '../hosts/types'
import { eachOf, notingFollower, removingOverrides, type Statement } from '../records/records'
import type { Plan, PlannedEntry } from './plan'

export async function keepingOwnLogins({ wish, entries }: Plan): Promise<Statement[]> {
  if (!wish.isMove) return []
  const { hosts } = useHosts.getState()
  const logins = await rememberedLogins()
  const fromRecords: [Host, Host][] = []
  const keep = async ({ id, newId, adaptation }: PlannedEntry): Promise<Statement[]> => {
    const host = hosts.get(id)
    if (!host || !adaptation?.leavesSignIn) return []
    // Its record says by now what was remembered. Where that took the place of the record's own login it would go on
    // doing so, whatever the record says later.
    if (adaptation.changes) return needsLogin(host) ? [] : [removingOverrides('hostId', newId)]
    const asking: Host = { ...host, id: newId, authType: 'none' }
    const remembered = logins.get(id)
    // Nothing else has the password of its record, also when somebody has replaced it by another login.
    if (!remembered || host.authType === 'password') fromRecords.push([host, asking])
    return remembered ? [await remembering(asking, remembered)] : []
  }
  const others = (await eachOf(entries, 8, keep)).flat()
  const own = (await rememberingSignIns(fromRecords)).flatMap(({ hostId, statements }) => [
    ...statements,
    ...statements.flatMap(({ change }) => (change ? notingFollower(hostId, change.id) : [])),
  ])
  // What takes the place of a record's login comes after it.
  return [...own, ...others]
}
