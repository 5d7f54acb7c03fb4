// Each customer can have a "web". Hosts of one name are told apart by the folders around them.
import { teamOf } from '../account/team-store'
import { parentOf } from './folder-tree'
import { nameOf, sharedFolder, useHosts } from './store'
import type { Folder, Host } from './types'

/** A folder, or the team around all of its folders. */
type Place = Folder | { name: string }

type Hosts = ReturnType<typeof useHosts.getState>

/** A teammate can nest any number of folders of the same names. */
const mostLevels = 10

/** By the ids of hosts whose names others have too, what tells them apart: the outermost place first. */
function findPlaces({ hosts, folders }: Hosts): ReadonlyMap<string, readonly Place[]> {
  const found = new Map<string, Place[]>()
  const placeOf = ({ folderId, teamId, share }: Host): Place | undefined =>
    share ? sharedFolder : (folders.get(folderId ?? '') ?? teamOf(teamId))
  const around = (place: Place): Place | undefined =>
    'parentId' in place ? (parentOf(folders, place) ?? teamOf(place.teamId)) : undefined

  /** Goes up place by place. One that they have in common tells nothing, and is left out. */
  const tellApart = (alike: { id: string; place: Place | undefined }[], level = 1) => {
    const byName = Map.groupBy(alike, ({ place }) => place?.name)
    for (const [name, there] of byName) {
      if (name === undefined) continue
      if (byName.size > 1)
        for (const { id, place } of there) found.set(id, [place!, ...(found.get(id) ?? [])])
      if (there.length > 1 && level < mostLevels)
        tellApart(
          there.map(({ id, place }) => ({ id, place: around(place!) })),
          level + 1,
        )
    }
  }
  for (const alike of Map.groupBy(hosts.values(), nameOf).values())
    if (alike.length > 1) tellApart(alike.map(host => ({ id: host.id, place: placeOf(host) })))
  return found
}

/** Each row of a list asks for its name, so all hosts are looked at once for each change. */
const known = new WeakMap<Hosts, ReturnType<typeof findPlaces>>()

/**
 * The name of a host where it stands outside its folder: "web · Birke", if others are called "web" too. Where its team
 * shows anyway, only folders stand beside it.
 */
export function fullName(host: Host, isTeamShown = false): string {
  const state = useHosts.getState()
  if (!known.has(state)) known.set(state, findPlaces(state))
  const places = (known.get(state)!.get(host.id) ?? []).filter(place => !isTeamShown || 'parentId' in place)
  return places.length > 0 ? `${host.name} · ${places.map(nameOf).join(' / ')}` : host.name
}
