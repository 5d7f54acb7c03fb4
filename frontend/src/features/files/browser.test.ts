import { afterEach, beforeEach, expect, test, vi } from 'vitest'

import { fakeShell } from '@/bridge/fake-shell'

import { createBrowser, type Browser } from './browser'
import { thisComputer } from './side'

const lostText = 'The connection to the server was lost'
let browser: Browser
beforeEach(() => void fakeShell())
afterEach(() => browser.close())

/** A server that answers when it is told to, which a real one can't be. */
async function browseHome() {
  const asked: {
    path: string
    answer: (names: string, path?: string) => void
    fail: (text: string) => void
  }[] = []
  browser = createBrowser({
    ...thisComputer,
    sessionId: 'session',
    list: path =>
      new Promise((resolve, fail) => {
        const entry = (name: string) => ({ name, path: `${path}/${name}`, isDir: false, isHidden: false })
        asked.push({
          path,
          fail,
          answer: (names, reached = path) => resolve({ path: reached, entries: names.split(' ').map(entry) }),
        })
      }),
  })
  const arrival = browser.go('/home')
  asked.shift()!.answer('a b c')
  await arrival
  return asked
}

const shown = () =>
  `${browser.getState().path}: ${browser
    .getState()
    .rows.map(({ name }) => name)
    .join(' ')}`

test('a slow folder does not take the place of the one that was asked for after it', async () => {
  const asked = await browseHome()
  const arrivals = [browser.readAgain(), browser.go('/slow'), browser.go('/quick')]
  asked[2]!.answer('q')
  await arrivals[2]
  asked[1]!.answer('s')
  asked[0]!.answer('a')
  await Promise.all(arrivals)
  expect(shown()).toBe('/quick: q')
  expect(browser.getState().back.map(({ path }) => path)).toEqual(['/home'])
})

test.each<[string, string, (asked: Awaited<ReturnType<typeof browseHome>>) => void]>([
  ['done there', 'k Delete', () => {}],
  ['dropped when the connection is lost', '', asked => asked[0]!.fail(lostText)],
  ['dropped when somebody chooses a row of the folder that still shows', '', () => browser.pick(0, 'only')],
  ['dropped when somebody goes to another folder', '', () => void browser.go('/other')],
])('keys for a folder that is on its way are %s', async (_, expected, goOn) => {
  const asked = await browseHome()
  const arrival = browser.go('/slow')
  const done: string[] = []
  for (const key of ['k', 'Delete']) browser.inTurn(() => done.push(key), browser.arrival)
  goOn(asked)
  expect(done).toEqual([])
  for (const { answer } of asked) answer('x')
  await arrival
  await new Promise(resolve => setTimeout(resolve))
  expect(done.join(' ')).toBe(expected)
})

test('whoever has turned away from a slow folder goes on at once, though a key waits for it', async () => {
  await browseHome()
  void browser.go('/slow')
  const done: string[] = []
  browser.inTurn(() => done.push('for the slow one'), browser.arrival)
  browser.pick(0, 'only')
  browser.inTurn(() => done.push('for this one'), browser.arrival)
  await new Promise(resolve => setTimeout(resolve))
  expect(done).toEqual(['for this one'])
})

test('whoever stays in a folder sees what is new there before the slow one answers that they have left for', async () => {
  const asked = await browseHome()
  void browser.go('/slow')
  void browser.readAgain()
  browser.pick(0, 'only')
  const reading = browser.readAgain()
  asked[1]!.answer('a b c')
  await vi.waitUntil(() => asked[2])
  asked[2]!.answer('a b c new')
  await reading
  expect(shown()).toBe('/home: a b c new')
})

test('all who ask during a reading are served by one more, since that one may be too old for them', async () => {
  const asked = await browseHome()
  const readings = [browser.readAgain(), browser.readAgain(), browser.readAgain()]
  asked[0]!.answer('a b c')
  await vi.waitUntil(() => asked[1])
  asked[1]!.answer('a b c new')
  await Promise.all(readings)
  expect([shown(), asked.length]).toEqual(['/home: a b c new', 2])
})

test('a new file with the name of one that was selected and went is not selected', async () => {
  const asked = await browseHome()
  browser.pick(0, 'only')
  browser.pick(1, 'range')
  for (const names of ['a c', 'a b c']) {
    const reading = browser.readAgain()
    asked.pop()!.answer(names)
    await reading
  }
  expect([...browser.getState().selected]).toEqual(['a'])
})

test('an entry stays chosen under its new name, whichever listing shows it first', async () => {
  const asked = await browseHome()
  browser.pick(1, 'only')
  browser.beginNaming({ kind: 'rename', entry: browser.getState().rows[1]! })
  void browser.whileNaming(browser.getState().naming!, 'z', () => new Promise(() => {}))
  const reading = browser.readAgain()
  asked[0]!.answer('a c z')
  await reading
  const { selected, focused } = browser.getState()
  expect([...selected, focused]).toEqual(['z', 'z'])
})

test('what ends selects its new entries, unless somebody has chosen a row since it began', async () => {
  await browseHome()
  const choosing = [() => {}, () => browser.pick(0, 'only'), () => browser.changeView({ filter: 'a' })]
  for (const [i, choose] of choosing.entries()) {
    browser.pick(0, 'only')
    const { choice } = browser.getState()
    choose()
    browser.reveal('/home', ['b'], choice)
    expect([...browser.getState().selected]).toEqual([i === 0 ? 'b' : 'a'])
  }
})

test('where a link has taken the folder elsewhere, nothing that was chosen before is chosen', async () => {
  const asked = await browseHome()
  browser.pick(0, 'only')
  const reading = browser.readAgain()
  asked[0]!.answer('a b c', '/elsewhere')
  await reading
  expect([shown(), ...browser.getState().selected]).toEqual(['/elsewhere: a b c'])
})

test('going back selects only those that are still there', async () => {
  const asked = await browseHome()
  browser.pick(0, 'only')
  browser.pick(1, 'range')
  const arrival = browser.go('/other')
  asked.pop()!.answer('x')
  await arrival
  browser.goBack()
  asked.pop()!.answer('a c')
  await vi.waitUntil(() => browser.getState().path === '/home')
  expect([...browser.getState().selected]).toEqual(['a'])
})

test.each([
  [`Failed to read directory: ${lostText}`, '/home: a b c'],
  ['Failed to list directory: Not found: SFTP session 0a-1b', '/home: a b c'],
  [`Listing the folder /${lostText} took longer than 300 seconds.`, '/other: '],
])('after %j the pane shows %j', async (failure, expected) => {
  const asked = await browseHome()
  const arrival = browser.go('/other')
  asked[0]!.fail(failure)
  await arrival
  expect(shown()).toBe(expected)
})
