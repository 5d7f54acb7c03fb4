// Who moves hosts without their sign-in goes on using it: it becomes a login that this device remembers.
import { needsLogin, rememberedLogins, remembering, rememberingSignIn } from '../hosts/remembered-logins'
import { useHosts } from '../hosts/store'
import type { Host } from '../hosts/types'
import { eachOf, notingFollower, removingOverrides, type Statement } from '../records/records'
import type { Plan, PlannedEntry } from './plan'

export async function keepingOwnLogins({ wish, entries }: Plan): Promise<Statement[]> {
  if (!wish.isMove) return []
  const { hosts } = useHosts.getState()
  const logins = await rememberedLogins()
  const keep = async ({ id, newId, adaptation }: PlannedEntry): Promise<Statement[]> => {
    const host = hosts.get(id)
    if (!host || !adaptation?.leavesSignIn) return []
    // Its record says by now what was remembered. Where that took the place of the record's own login it would go on
    // doing so, whatever the record says later.
    if (adaptation.changes) return needsLogin(host) ? [] : [removingOverrides('hostId', newId)]
    const asking: Host = { ...host, id: newId, authType: 'none' }
    const remembered = logins.get(id)
    // Nothing else has the password of its record, also when somebody has replaced it by another login.
    const fromRecord = remembered && host.authType !== 'password' ? [] : await rememberingSignIn(host, asking)
    const made = fromRecord.flatMap(({ change }) => (change ? notingFollower(newId, change.id) : []))
    return [...fromRecord, ...made, ...(remembered ? [await remembering(asking, remembered)] : [])]
  }
  return (await eachOf(entries, 8, keep)).flat()
}
