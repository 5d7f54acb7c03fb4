import { expect, test } from 'vitest'

import { useTeamStore, type Team } from '../account/team-store'
import { fullName } from './full-name'
import { useHosts } from './store'
import type { Folder, Host } from './types'

const folders = new Map(
  ['Birke', 'Birke/Live', 'Birke/Test', 'Acker', 'Acker/Live', 'Ops:Birke'].map(id => {
    const [name, parentId = null] = id.replace('Ops:', '').split('/').reverse()
    return [id, { id, name, parentId, teamId: id.startsWith('Ops:') ? 'Ops' : null } as Folder]
  }),
)

test.each([
  { Birke: 'web' },
  { Birke: 'web · Birke', Acker: 'web · Acker', '': 'web' },
  { 'Birke/Live': 'web · Birke', 'Acker/Live': 'web · Acker' },
  { 'Birke/Live': 'web · Birke / Live', 'Acker/Live': 'web · Acker / Live', 'Birke/Test': 'web · Test' },
  { Birke: 'web', 'Ops:Birke': 'web · Ops' },
])('where hosts are called "web", they stand there as %j', names => {
  useTeamStore.setState({ teams: [{ id: 'Ops', name: 'Ops' } as Team] })
  const hosts = Object.keys(names).map(folderId => ({ id: folderId, name: 'web', folderId }) as Host)
  const other = { id: 'db', name: 'db', folderId: 'Birke' } as Host
  useHosts.setState({ folders, hosts: new Map([...hosts, other].map(host => [host.id, host])) })
  expect(Object.fromEntries(hosts.map(host => [host.id, fullName(host)]))).toEqual(names)
})
