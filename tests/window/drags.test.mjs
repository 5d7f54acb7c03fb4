// Tabs that are dragged between windows with the real pointer, while their programs run on.
// Desktop openbox: SESSION_SCREEN=2400x1400
// Desktop xfwm4: SESSION_SCREEN=2400x1400 SESSION_WM=xfwm4
// Desktop scaled: SESSION_SCREEN=4800x2800 GDK_SCALE=2
import assert from 'node:assert/strict'
import { after, afterEach, before, test } from 'node:test'

import { output } from './device.mjs'
import { until } from './driver.mjs'
import {
  enter,
  focusIsOn,
  hasPrompt,
  openShells,
  pointer,
  press,
  screensOf,
  shows,
  stripIs,
  tabCalled,
} from './person.mjs'
import { startServer } from './server.mjs'
import {
  clickOn,
  detachedPageOf,
  goToDesktop,
  hasTheFocus,
  holdAt,
  listenTo,
  makeRoom,
  modelHasWindows,
  openWatched,
  pane,
  placeOf,
  pullOut,
  sendToDesktop,
  shownWindows,
  sparePage,
  tab,
  takeHold,
  takesKeys,
  windowAt,
  windowsShow,
} from './windows.mjs'

let main, exitCode, server, other
const desk = [1300, 200]
const events = [
  'drag-ghost-enter',
  'drag-ghost-exit',
  'session-tab-moved',
  'session-panes-changed',
  'drag-end',
]

before(async () => {
  makeRoom()
  server = await startServer()
  ;({ window: main, exitCode } = await openWatched())
  await main.openVault()
  await openShells(main, server, 'one', 'two', 'count')
})
afterEach(pointer.up)
after(async () => {
  server.stop()
  await main.close()
})

const numbersIn = async page =>
  [...(await screensOf(page)).join('').matchAll(/<(\d+)>/g)].map(([, number]) => Number(number))

async function numbersGoOn(page) {
  const last = async () => (await numbersIn(page)).at(-1)
  const first = await until(last)
  await until(last, now => now > first + 5)
}

/** Pages back through all that the terminal holds: each screen rises by one, and meets the one after it. */
async function numbersAreComplete(page) {
  for (let later = Infinity; later > 1; press('shift+Prior')) {
    const seen = await until(
      () => numbersIn(page),
      seen => seen[0] < later,
    )
    assert.deepEqual(
      seen,
      seen.map((_, i) => seen[0] + i),
    )
    assert.ok(later === Infinity || seen.at(-1) >= later - 1)
    later = seen[0]
  }
}

const heardUntilEnd = async (heard, all = []) => (
  await until(async () => (all.push(...(await heard())), all.some(([name]) => name === 'drag-end'))),
  all
)

/** Once the mark stands in the gap under the pointer. */
async function dropInStrip(page, selector, part) {
  const place = await placeOf(page, selector, part)
  const mark = '[data-drop-gap]'
  await holdAt(
    place,
    async () => (await page.has(mark)) && Math.abs((await placeOf(page, mark))[0] - place[0]) < 5,
  )
  pointer.up()
}

/** Holds the tab over a terminal until its page has told the back end of that placement. */
async function holdOver(page, place, kind) {
  const calls = await page.watchCalls()
  const told = async () => (await calls()).findLast(([command]) => command === 'drag_set_pane_placement')?.[1]
  await holdAt(place, async () => (await told()) && (await told()).placement?.kind === kind)
  await page.call('session_get_state')
}

test('a tab that is pulled onto the desktop gets the spare window, and its output goes on', async () => {
  // One process: Ctrl+C would now and then fall between two that the shell starts.
  enter(
    `bash -c 'exec 3<> <(:); for ((i=1;;i++)); do printf "<%s>" $i; ((i%8)) || echo; read -u3 -t0.02; done'`,
  )
  await numbersGoOn(main)
  const heard = await listenTo(main, 'drag-end')
  await sparePage(main)
  await takeHold(main, tab('count'))
  await holdAt(desk, () => shownWindows().length === 2)
  const floating = await windowAt(desk[0] - 93, desk[1] - 24, 'ABOVE SKIP_TASKBAR')
  assert.deepEqual([floating.width, floating.height], [800, 500])
  other = await detachedPageOf(main, 'count')
  const heardThere = await listenTo(other, 'drag-end')
  pointer.up()

  await windowAt(desk[0] - 93, desk[1] - 24)
  assert.deepEqual(await placeOf(other, tab('count'), [45, 0.5]), desk)
  const end = ['drag-end', { applied: false, dropTarget: null, cancelled: false }]
  assert.deepEqual([await heardUntilEnd(heard), await heardUntilEnd(heardThere)], [[end], [end]])
  assert.doesNotMatch(await other.run(() => location.search), /spare/)
  await stripIs(main, 'one', 'two*')
  await numbersGoOn(other)
  await hasTheFocus(other)
  await focusIsOn(other, 'terminal count')
})

test('it drops between two tabs of another window, and its empty window goes', async () => {
  const heard = await listenTo(main, ...events)
  await takeHold(other, tab('count'), [0.7, 0.5])
  await dropInStrip(main, tab('two'), [0, 0.5])
  const all = await heardUntilEnd(heard)
  assert.deepEqual(
    all.map(([name]) => name),
    ['drag-ghost-enter', 'drag-ghost-exit', 'session-tab-moved', 'drag-end'],
  )
  assert.equal(all.at(-1)[1].applied, true)
  await stripIs(main, 'one', 'count*', 'two')
  await numbersGoOn(main)
  await modelHasWindows(main, 1)
  await windowsShow(1)

  await hasTheFocus(main)
  await focusIsOn(main, 'terminal count')
  press('ctrl+c')
  await hasPrompt(main, 'count')
  await numbersAreComplete(main)
})

test('only one page answers for a terminal that has moved', async () => {
  await pullOut(main, 'count', desk)
  other = await detachedPageOf(main, 'count')
  await takesKeys(other, 'count')
  enter(String.raw`clear; printf '\e[c'; read -rsn7; read -rst0.5 -n1 more; echo "ok[$more]"`)
  await shows(other, 'ok[]')
})

test('a tab passes over the windows of another virtual desktop', async () => {
  const stripOfOther = await placeOf(other, tab('count'), [1, 0.5])
  const stripOfMain = await placeOf(main, tab('one'), [0.7, 0.5])
  const window = await windowAt(desk[0] - 93, desk[1] - 24)
  sendToDesktop(window, 1)
  await windowsShow(1)
  await pullOut(main, 'two', stripOfOther)

  goToDesktop(1)
  await windowAt(desk[0] - 93, desk[1] - 24)
  await takeHold(other, tab('count'))
  await holdAt(stripOfMain, () => shownWindows().some(({ x }) => x === stripOfMain[0] - 93))
  await holdAt([1300, 900], () => shownWindows().some(({ y }) => y === 900 - 24))
  pointer.up()
  await windowAt(1300 - 93, 900 - 24)

  sendToDesktop(window, 0)
  goToDesktop(0)
  await windowsShow(3)
  await takeHold(await detachedPageOf(main, 'two'), tab('two'))
  await dropInStrip(main, tab('one'), [1, 0.5])
  await stripIs(main, 'one', 'two*')
  await windowsShow(2)
})

test('a tab docks beside a terminal of another window, but not in its middle', async () => {
  const heard = await listenTo(other, ...events)
  await takeHold(main, tab('two'))
  await holdOver(other, await placeOf(other, pane('count')), undefined)
  await other.sees('In a window of its own')
  await holdOver(other, await placeOf(other, pane('count'), [0.87, 0.5]), 'beside')
  await other.appears('[data-placement-preview]')
  pointer.up()
  assert.deepEqual(
    (await heardUntilEnd(heard)).slice(-2).map(([name]) => name),
    ['session-panes-changed', 'drag-end'],
  )
  const { root } = (await tabCalled(main, 'count')).panes
  assert.deepEqual([root.orientation, root.second.tabId], ['row', (await tabCalled(main, 'two')).id])
  await takesKeys(other, 'two')
  await modelHasWindows(main, 2)
})

test('a pane leaves by its header, and one that makes room for it gets its window', async () => {
  const target = (await tabCalled(main, 'one')).id
  await clickOn(main, pane('one'))
  const earlier = await takesKeys(main, 'one')
  const middle = await placeOf(main, pane('one'))
  await takeHold(other, `${pane('two')} header`)
  await holdOver(main, middle, undefined)
  await main.call('drag_set_pane_placement', { placement: { kind: 'swap', target } })
  pointer.up()
  await stripIs(main, 'two*')
  await stripIs(other, 'count*')
  await windowsShow(3)
  const third = await detachedPageOf(main, 'one')
  await shows(third, earlier)
  await clickOn(third, pane('one'), 1, [0.9, 0.9])
  await takesKeys(third, 'one')

  await takeHold(third, tab('one'))
  await dropInStrip(other, tab('count'), [0, 0.5])
  await stripIs(other, 'one*', 'count')
  await windowsShow(2)
})

test('the main window comes back when its only tab was dropped elsewhere, and its first click acts', async () => {
  await takeHold(main, tab('two'))
  await holdAt([300, 800], () => shownWindows().some(({ y }) => y === 800 - 24))
  await dropInStrip(other, tab('count'), [1, 0.5])
  await stripIs(other, 'one', 'count', 'two*')
  await windowAt(40, 60)
  await takesKeys(other, 'two')
  await main.run(() => addEventListener('pointerdown', () => (globalThis.wasPressed = true), true))
  await clickOn(main, '[aria-label="New tab"]')
  await stripIs(main, 'New tab*')
  assert.equal(await main.run(() => globalThis.wasPressed), true)
})

test('a tab leaves a maximised window over the edge of the screen', async () => {
  await other.call('plugin:window|toggle_maximize')
  await until(() => other.run(() => innerWidth === 2400))
  await takeHold(other, tab('two'))
  await holdAt([2399, 700], () => modelHasWindows(main, 3))
  await holdAt([1200, 720], () => other.has('[data-drag-title] p'))
  await other.call('session_get_state')
  pointer.up()
  const { width, height } = await windowAt(1200 - 93, 720 - 24)
  assert.deepEqual([width, height], [1000, 700])
  await takesKeys(await detachedPageOf(main, 'two'), 'two')
})

test('the program ends in mid-drag', async () => {
  await takeHold(other, tab('one'))
  await holdAt([2399, 700], () => modelHasWindows(main, 4))
  process.kill(Number(output('xdotool', 'getwindowpid', shownWindows()[0].id)), 'SIGTERM')
  assert.equal(await exitCode(), 0)
})
