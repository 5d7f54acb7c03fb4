import assert from 'node:assert/strict'
import { after, before, test } from 'node:test'

import { openWindow } from './driver.mjs'

const started = Math.floor(Date.now() / 1000)
let window
before(async () => {
  window = await openWindow()
})
after(() => window.close())

const config = (title, more) => ({ title, tabType: 'ssh', status: 'connecting', metadata: {}, ...more })

/** Runs the calls one after the other; gives their answers and the session events that they caused. */
const follow = calls =>
  window.run(async calls => {
    const events = []
    const names = ['window-created', 'window-type-set', 'window-closed', 'tab-created', 'tab-updated']
    names.push('tab-closed', 'active-tab-changed', 'tab-reordered', 'tab-moved', 'panes-changed')
    const releases = await Promise.all(
      names.map(name =>
        velith.listen(`session-${name}`, ({ event, payload }) => events.push([event, payload])),
      ),
    )
    const answers = []
    for (const [command, args] of calls)
      answers.push(await velith.call(`session_${command}`, args).catch(refusal => refusal))
    await Promise.all(releases.map(release => release()))
    return { answers, events }
  }, calls)

const state = () => window.call('session_get_state')

test('at first there is the main window without tabs', async () => {
  const { windows, tabs, version } = await state()
  const { createdAt, ...main } = windows.main
  assert.ok(createdAt >= started && createdAt <= Date.now() / 1000)
  assert.deepEqual(main, {
    id: null,
    label: 'main',
    tabIds: [],
    activeTabId: null,
    windowType: 'connection',
  })
  assert.deepEqual([Object.keys(windows), tabs, version], [['main'], {}, 0])
})

test('a new tab is answered and announced, a wrong one refused in words', async () => {
  const { answers, events } = await follow([
    ['create_tab', { config: config('a') }],
    ['create_tab', { config: config('a', { tabType: 'SSH' }) }],
  ])
  const [tab, refusal] = answers
  assert.match(tab.id, /^[0-9a-f-]{36}$/)
  assert.equal(tab.panes, null)
  assert.deepEqual(Object.values(tab.metadata), Array(20).fill(null))
  assert.deepEqual(events, [['session-tab-created', { tab, windowId: null, version: 1 }]])
  assert.equal(
    refusal,
    'invalid args `config` for command `session_create_tab`: unknown variant `SSH`, expected one of `ssh`, `sftp`, `welcome`, `file-editor`, `settings`, `page`',
  )
  assert.equal((await state()).version, 1)
  await follow([['close_tab', { tabId: tab.id }]])
})

test('closing the active tab shows the first one', async () => {
  const { events } = await follow([
    ...['a', 'b', 'c'].map(id => ['create_tab', { config: config(id, { id }) }]),
    ['set_active_tab', { tabId: 'b' }],
    ['close_tab', { tabId: 'b' }],
  ])
  const { windows, version } = await state()
  assert.deepEqual([windows.main.tabIds, windows.main.activeTabId], [['a', 'c'], 'a'])
  assert.deepEqual(events.slice(-2), [
    ['session-tab-closed', { tabId: 'b', windowId: null, version }],
    ['session-active-tab-changed', { windowId: null, tabId: 'a', version }],
  ])
})

test('a tab holds 16 panes, and dividers stay off the edges', async () => {
  const split = ['split_pane', { tabId: 'a', orientation: 'row', config: config('pane') }]
  const { answers } = await follow(Array(16).fill(split))
  assert.equal(answers.at(-2).title, 'pane')
  assert.equal(answers.at(-1), 'Invalid tab state: A tab holds at most 16 panes')

  const root = async () => (await state()).tabs.a.panes.root
  const splitId = (await root()).id
  for (const [ratio, stored] of [
    [0.99, 0.95],
    [0.01, 0.05],
  ]) {
    assert.equal(await window.call('session_set_pane_ratio', { tabId: 'a', splitId, ratio }), null)
    assert.equal((await root()).ratio, stored)
  }
})

test('every other command finds its arguments', async () => {
  const windowId = await window.call('session_create_window', { windowType: 'mixed' })
  const bounds = { x: 0, y: 0, width: 9, height: 9, tabBarHeight: 4, tabPositions: [] }
  const changes = [
    ...['x', 'y', 'z'].map(id => ['create_tab', { windowId, config: config(id, { id }) }]),
    ['set_window_type', { windowId, windowType: 'file-editor' }],
    ['update_tab', { tabId: 'y', updates: { title: 'why' } }],
    ['move_tab', { tabId: 'c', toWindowId: windowId, index: 1 }],
    ['reorder_tab', { windowId, tabId: 'y', newIndex: 0 }],
    ['split_pane', { tabId: 'x', orientation: 'row', config: config('p', { id: 'p' }) }],
    ['split_pane', { tabId: 'x', orientation: 'row', newFirst: true, config: config('q', { id: 'q' }) }],
    ['place_pane', { tabId: 'z', placement: { kind: 'edge', target: 'x', side: 'top' } }],
    ['close_pane', { tabId: 'p' }],
    ['move_pane_to_tab', { tabId: 'q', toWindowId: windowId, index: 0 }],
    ['set_pane_name', { tabId: 'z', name: ' web ' }],
    ['set_pane_broadcast', { tabId: 'z', enabled: true }],
    ['register_window_bounds', { windowId, bounds }],
  ]
  const refusals = (await follow(changes)).answers.filter(answer => typeof answer === 'string')
  assert.deepEqual(refusals, [])

  const { answers, events } = await follow([
    ['get_window', { windowId }],
    ['get_window_tabs', { windowId }],
    ['get_tab', { tabId: 'x' }],
    ['close_window', { windowId }],
    ['get_tab', { tabId: 'x' }],
  ])
  const [{ windowType, activeTabId }, tabs, { panes }, ...afterwards] = answers
  assert.deepEqual([windowType, activeTabId], ['file-editor', 'q'])
  assert.equal(tabs.map(({ title }) => title).join(), 'q,why,x,c')
  const [first, second] = ['z', 'x'].map(tabId => ({ kind: 'leaf', tabId }))
  const root = { kind: 'split', id: panes.root.id, orientation: 'column', ratio: 0.5, first, second }
  assert.deepEqual(panes, { root, broadcast: true, name: 'web' })
  assert.deepEqual(afterwards, [null, null])
  assert.deepEqual(events[0][1].tabIds, ['q', 'y', 'x', 'c', 'z'])
})

test('changes that are asked for at once are announced in the order of their versions', async () => {
  const { version } = await state()
  const heard = await window.run(async () => {
    const versions = []
    const release = await velith.listen('session-tab-updated', ({ payload }) =>
      versions.push(payload.version),
    )
    const update = () => velith.call('session_update_tab', { tabId: 'a', updates: {} })
    await Promise.all(Array.from({ length: 50 }, update))
    await release()
    return versions
  })
  assert.deepEqual(
    heard,
    Array.from({ length: 50 }, (_, i) => version + 1 + i),
  )
})

test('an argument of the wrong form is refused with what was expected', async () => {
  const split = { tabId: 'a', config: config('n') }
  const cases = [
    [
      'split_pane',
      { ...split, orientation: 'horizontal' },
      'unknown variant `horizontal`, expected `row` or `column`',
    ],
    ['set_window_type', { windowType: 5 }, 'invalid type: integer `5`, expected string or map'],
    [
      'place_pane',
      { tabId: 'a', placement: 5 },
      'invalid type: integer `5`, expected internally tagged enum PanePlacement',
    ],
    [
      'update_tab',
      { tabId: 'a', updates: { metadata: { port: '22' } } },
      'invalid type: string "22", expected u16',
    ],
    ['register_window_bounds', { bounds: { x: 0 } }, 'missing field `y`'],
    [
      'register_window_bounds',
      { bounds: [0, 0] },
      'invalid length 2, expected struct WindowBounds with 6 elements',
    ],
    [
      'register_window_bounds',
      { bounds: [0, 0, 9, 9, 4, [['a', 0, 3, 1]]] },
      'invalid length 4, expected struct TabPosition with 3 elements',
    ],
    ['register_window_bounds', { bounds: [0, 0, 9, 9, 4, [['a', 0, 3]]] }, null],
  ]
  const { answers, events } = await follow(cases)
  assert.deepEqual(
    answers.map(answer => answer && answer.replace(/^invalid args `\w+` for command `\w+`: /, '')),
    cases.map(([, , reason]) => reason),
  )
  assert.deepEqual(events, [])
})
