import { expect, test } from 'vitest'

import {
  changesOf,
  chosenRoutes,
  draftOf,
  faultsOf,
  hasForwardFaults,
  newForward,
  type Draft,
  type ForwardDraft,
} from './host-draft'
import { forwardsIn } from './stored-forwards'
import { ofHost } from './host-choices'
import type { Host } from './types'

const forward = {
  kind: 'local',
  id: 'f',
  name: 'Db',
  localPort: 1,
  targetHost: '::1',
  targetPort: 2,
  later: 7,
}
const host = {
  ...{ name: 'web', host: 'web.example', port: 22, username: 'me', authType: 'password', passwordLength: 6 },
  ...forwardsIn([{ later: true }, forward]),
} as Host
const stored = draftOf(host, [], undefined)
const [storedForward] = stored.forwards

test.each<[string, Partial<Draft>, object]>([
  ['nothing', {}, {}],
  ['the name', { name: ' www ' }, { name: 'www' }],
  ['a new password', { password: 'new' }, { password: 'new' }],
  ['no password', { password: '' }, { password: null }],
  [
    'a key instead',
    { authType: 'publicKey', sshKeyId: 'k' },
    { authType: 'publicKey', sshKeyId: 'k', password: null },
  ],
  ['no notes', { notes: '' }, { notes: null }],
  [
    'a forward, whose unknown members stay',
    { forwards: [{ ...storedForward!, name: '', localPort: '3' }] },
    { portForwards: [{ ...forward, name: undefined, localPort: 3 }, { later: true }] },
  ],
])('only what was edited is sent: %s', (_, edit, changes) => {
  expect(changesOf(stored, { ...stored, ...edit })).toEqual(changes)
})

test.each<[string, string[], Partial<ForwardDraft>, Record<string, string>, Record<string, string>]>([
  ['one that is left as somebody else has changed it', ['f'], {}, { f: '1:old:2' }, { f: '1:old:2' }],
  ['one that is edited', ['f'], { localPort: '3' }, { f: '1:old:2' }, { f: '3:::1:2' }],
  ['one that starts with terminals from now on', [], { sticks: true }, { f: '1:old:2' }, { f: '1:::1:2' }],
  ['one that no longer does', ['f'], { sticks: false }, { f: '1:old:2' }, {}],
  ['one of which nothing was kept', ['f'], {}, {}, { f: '1:::1:2' }],
])('saving a host chooses where a forward leads for %s', (_, sticky, edit, chosen, now) => {
  const before = draftOf(host, sticky, undefined)
  const after = { ...before, forwards: before.forwards.map(forward => ({ ...forward, ...edit })) }
  const from = { ...chosen, [ofHost]: 'old:22' }
  const kept = sticky.length > 0 ? 'old:22' : 'web.example:22'
  expect(chosenRoutes(before, after, from)).toEqual({ ...now, ...(now.f && { [ofHost]: kept }) })
  const moved = { ...after, host: ' new ' }
  expect(chosenRoutes(before, moved, from)).toEqual({ ...now, ...(now.f && { [ofHost]: 'new:22' }) })
})

test.each<[string, unknown, boolean]>([
  ['a forward', forward, true],
  ['one without kind and name', { ...forward, kind: undefined, name: undefined }, true],
  ['one whose name is none', { ...forward, name: 5 }, true],
  ['another kind', { ...forward, kind: 'remote' }, false],
  ['a port out of range', { ...forward, localPort: 65_536 }, false],
  ['a target that is no text', { ...forward, targetHost: {} }, false],
  ['an empty object', {}, false],
])('of the forwards in a record the page takes what it understands: %s', (_, stored, isTaken) => {
  const { portForwards, otherForwards } = forwardsIn([stored])
  expect([portForwards.length, otherForwards]).toEqual(isTaken ? [1, []] : [0, [stored]])
})

test.each([
  ['1', true],
  ['65535', true],
  ...['0', '65536', '', '-1', '2.5', '1e3', '0x16'].map(port => [port, false] as [string, boolean]),
])('"%s" is a port: %s', (port, isPort) => {
  expect(faultsOf({ ...stored, port }).port === '').toBe(isPort)
})

test("two forwards can't have one local port", () => {
  const withSecond = (localPort: string) => ({
    ...stored,
    forwards: [storedForward!, { ...newForward(), localPort, targetPort: '80' }],
  })
  expect(hasForwardFaults(withSecond('2'))).toBe(false)
  expect(hasForwardFaults(withSecond('1'))).toBe(true)
})

test.each([
  ['db.example', true],
  ['fe80::1', true],
  ['[::1]', false],
  ['http://db', false],
  ['', false],
])('a forward can lead to "%s": %s', (targetHost, canLead) => {
  expect(hasForwardFaults({ ...stored, forwards: [{ ...storedForward!, targetHost }] })).toBe(!canLead)
})
