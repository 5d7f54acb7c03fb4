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
  assert.deepEqual(Object.values(tab.metadata), Array(14).fill(null))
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
