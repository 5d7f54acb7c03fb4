// A real agent, the real page and a person at its keyboard.
import assert from 'node:assert/strict'
import { execFile } from 'node:child_process'
import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { after, before, test } from 'node:test'
import { promisify } from 'node:util'

import { connectAgent, letAgentsIn, shareHost } from './agent-client.mjs'
import { counting } from './counting.mjs'
import { chooseFile } from './desktop.mjs'
import { freePort, openWindow, until } from './driver.mjs'
import { chooseItem } from './file-sides.mjs'
import { clickInRow, dialogIsGone, fromRowMenu } from './lists.mjs'
import {
  connect,
  enter,
  focusIsIn,
  focusIsOn,
  focusOf,
  hasPrompt,
  pick,
  pointer,
  press,
  pressNotice,
  shows,
  step,
  storeHost,
  stripIs,
  stripOf,
  tabCalled,
  write,
} from './person.mjs'
import { startServer } from './server.mjs'
import { closeAnyway, detachedPageOf, hasTheFocus, modelHasWindows } from './windows.mjs'

let window
let server
let hostId
let agent

const state = () => window.call('agents_get_state')
const run = command => agent.use('run_command', { server: 'web', command })
const listHasFocus = () => focusIsIn(window, '[role=listbox]')
const questionShows = text =>
  until(
    () => window.run(() => document.querySelector('[role=alertdialog]')?.innerText ?? ''),
    shown => shown.includes(text),
  )

/** Goes on with the Tab key until that has the keyboard. */
async function tabTo(name) {
  for (let steps = 0, focus; !(focus = await focusOf(window)).includes(name); ++steps) {
    assert.ok(steps < 60, `the Tab key doesn't reach "${name}"`)
    await step(window, 'Tab')
  }
}

async function choose(name) {
  await tabTo(name)
  press('space')
}

async function answer(text, button) {
  await questionShows(text)
  await focusIsOn(window, 'Deny')
  await choose(button)
}

async function arrowTo(name, key = 'Down') {
  for (let steps = 0, focus; !(focus = await focusOf(window)).startsWith(name); ++steps) {
    assert.ok(steps < 20, `the arrows don't reach "${name}"`)
    press(key)
    await until(async () => (await focusOf(window)) !== focus)
  }
}

async function openSection() {
  press('ctrl+comma')
  await focusIsIn(window, '[role=dialog] [role=tab]')
  await arrowTo('AI agents')
  await window.sees('Let AI agents connect')
}

async function closeSection() {
  press('Escape')
  await dialogIsGone(window)
}

/** For the first row of the hosts page. */
async function openShareDialog() {
  await listHasFocus()
  press('Down', 'Home', 'Menu')
  await chooseItem(window, 'AI agent')
  await window.sees('What agents may do')
}

/** Changes a host in the back end alone, as when somebody else's change arrives. */
const change = (id, changes) =>
  window.run(
    async (hostId, updatesJson) => {
      const personalWorkspaceId = await velith.call('km_get_user_id')
      await velith.call('host_update_and_encrypt', { hostId, updatesJson, personalWorkspaceId })
    },
    id,
    JSON.stringify(changes),
  )

before(async () => {
  server = await startServer()
  window = await openWindow()
  await window.openVault()
  const folderId = await window.storeRecord('cache_encrypted_folder', { name: 'Production' })
  const login = { authType: 'password', password: 'secret', sshKeyId: undefined }
  hostId = await storeHost(window, server, 'web', { os: { id: 'linux' }, ...login })
  await window.call('cache_execute_sql', {
    sql: 'UPDATE cache_encrypted_host SET "folderId" = ?1',
    params: [folderId],
    method: 'run',
  })
  await window.reload()
  await pick(window, 'web') // agents reach only servers whose key is known, and as root only if it was confirmed
  await window.click('button', 'Trust and connect')
  await hasPrompt(window, 'web')
  press('ctrl+shift+w')
  await stripIs(window)
})
after(async () => {
  await agent?.client.close()
  server.stop()
  await window.close()
})

test('the keyboard alone lets an agent in and shares a folder with it', async () => {
  await openSection()
  await window.sees('No agent can connect yet')
  await choose('Let AI agents connect')
  await until(async () => (await state()).enabled)
  await tabTo('Port')
  let now
  do {
    const port = await freePort()
    press('ctrl+a')
    enter(String(port))
    now = await until(state, state => state.port === port)
  } while (now.listenError) // somebody else was faster
  await window.sees(`Listening on http://127.0.0.1:${now.port}/mcp`)
  await choose('New agent')
  await focusIsOn(window, 'Name')
  enter('Shop agent')
  await focusIsOn(window, 'Copy key')
  const [, url, token] = (await window.sees("You won't see this key again.")).match(
    /"url": "(\S+)"[^]*"Bearer (\S+)"/,
  )
  await choose('Done')
  await focusIsOn(window, 'New agent')
  await closeSection()
  agent = await connectAgent({ url, token })
  assert.match(await agent.use('list_servers'), /^No servers are shared/)

  await openShareDialog()
  await tabTo('Ask every time')
  await arrowTo('Ask, except for these', 'Right')
  press('space')
  await window.sees('A * as the last word')
  await tabTo('Rule')
  enter('ls; id')
  await window.sees('A rule cannot contain shell syntax')
  press('ctrl+a')
  write(' echo   * ') // not added: saving takes it along
  await tabTo('None')
  await arrowTo('Read and write', 'Right')
  press('space')
  await choose('Also as root')
  await choose('Save')
  await dialogIsGone(window)
  const [{ name, username, rules, files_as_root }] = JSON.parse(await agent.use('list_servers')).servers
  assert.deepEqual([name, username, rules, files_as_root], ['web', 'anna', ['echo *'], true])

  const calls = await window.watchCalls()
  await openShareDialog()
  await choose('Save')
  await dialogIsGone(window)
  assert.ok(!(await calls()).some(([command]) => command === 'agents_set_folder_grant'))
})

test('a command, a write and sudo wait for their answers, and stand in the activity', async () => {
  let result = run('id  -un')
  await questionShows('all agents may run it on every server in Production')
  assert.equal(await window.has('[role=alertdialog] mark'), false, 'nothing is hidden')
  await answer('id  -un', 'Always allow this')
  assert.match(await result, /stdout:\nanna\n/)
  assert.match(await run('id -un'), /stdout:\nanna\n/)

  result = run(`touch on-web ${'and-on-no-other-server '.repeat(100)}`)
  await questionShows('all agents may run it on')
  await focusIsOn(window, 'Deny')
  const reachIsInSight = () => {
    const reach = document.querySelector('[role=alertdialog] strong')
    const { x, y } = reach.getBoundingClientRect()
    return reach.contains(document.elementFromPoint(x + 2, y + 2))
  }
  assert.ok(await window.run(reachIsInSight), 'a long command hides where it would be allowed')
  press('Escape')
  assert.equal(await result, '!The user denied this in velith.')

  result = run('touch a\u200bb')
  await questionShows('Shop agent wants to run a command')
  await window.reload()
  await questionShows('touch a')
  assert.equal(
    await window.run(() => document.querySelector('[role=alertdialog] mark').innerText),
    '⟨U+200B⟩',
  )
  await focusIsOn(window, 'Deny')
  press('Escape')
  assert.equal(await result, '!The user denied this in velith.')

  result = agent.use('write_file', { server: 'web', path: 'x', content: 'hello world\n' })
  await answer('hello world', 'Allow once')
  assert.equal(await result, 'Wrote 12 bytes to x.')

  result = agent.use('write_file', { server: 'web', path: 'x', content: 'hello\n'.repeat(400) })
  await questionShows('Scroll for more')
  await answer('You see only the start.', 'Allow once')
  assert.equal(await result, 'Wrote 2400 bytes to x.')

  result = agent.use('read_file', { server: 'web', path: '/etc/sudoers', as_root: true })
  await questionShows('Enter it only for an agent that you trust with root.') // some rules allow more than to look
  for (const [text, password] of [
    ["Shop agent needs sudo's password", 'wrong'],
    ['sudo did not accept the password.', 'secret'],
  ]) {
    await questionShows(text)
    await focusIsOn(window, 'Password of anna')
    enter(password)
  }
  assert.match(JSON.parse(await result).content, /anna/)

  await window.vanishes('[role=alertdialog]')
  await openSection()
  await window.sees('Denied')
  await tabTo('/etc/sudoers')
  press('Down', 'Down', 'Down', 'Return')
  await window.sees('Shop agent on web')
  assert.match(await focusOf(window), /touch a⟨U\+200B⟩bDenied$/)
  await closeSection()
})

test('a command full of invisible characters is shown whole, without an element for each', async () => {
  const result = run('a\x7f'.repeat(32_000))
  await questionShows('a⟨U+007F⟩')
  const [length, marks] = await window.run(() => {
    const box = document.querySelector('[role=alertdialog] pre')
    return [box.textContent.length, box.querySelectorAll('mark').length]
  })
  assert.deepEqual([length, marks], [9 * 32_000, 1000])
  await answer('a⟨U+007F⟩', 'Deny')
  assert.match(await result, /denied/)
})

test('a command that was allowed for one machine runs on no other', async () => {
  const address = `anna@127.0.0.1:${server.port}`
  const result = run('touch moved')
  await questionShows(address)
  await change(hostId, { username: 'root' })
  for (const { id } of (await state()).approvals)
    await window.call('agents_answer_approval', { id, answer: 'always' })
  assert.equal(await result, "!This server's address or login was changed meanwhile. Try again.")
  await change(hostId, { username: 'anna' })
  const again = run('touch moved')
  await answer(address, 'Deny')
  assert.match(await again, /denied/)
})

test('a hundred commands draw nothing, and the state is read at most four times a second', async () => {
  // A round can meet a dialog that still fades, or a timer. What the commands cause shows in every round.
  let commits
  for (let round = 0; round < 3 && commits !== 0; ++round) {
    const start = Date.now()
    const counts = await counting(window, async () => {
      for (let count = 0; count < 100; ++count) assert.match(await run('echo a'), /^exit_code: 0/)
    })
    const reads = counts.commands.filter(command => command === 'agents_get_state').length
    assert.ok(reads <= 1 + (Date.now() - start) / 250, `${reads} reads`)
    commits = counts.commits
  }
  assert.equal(commits, 0)
})

test('only a server that the person put into a shared folder is shared without a question', async () => {
  const [folderId] = Object.keys((await state()).folders)
  const login = { host: 'example.org', port: 22, username: 'anna', authType: 'none' }
  const stranger = await window.storeRecord('cache_encrypted_host', { name: 'db', ...login }, { folderId })
  await window.reload()
  await window.sees('db waits for your word before AI agents may use it')
  assert.match(
    await agent.use('run_command', { server: 'db', command: 'id' }),
    /^!The user has yet to confirm/,
  )
  assert.doesNotMatch(await agent.use('list_servers'), /"db"/)
  await window.sees('Production')
  await listHasFocus()
  press('Down', 'Home', 'Return')
  await window.sees('example.org')
  await openShareDialog()
  await window.sees('Came into Production from elsewhere.')
  await choose('Confirm')
  await dialogIsGone(window)
  assert.equal((await state()).resolved[stranger].provisional, false)

  await listHasFocus()
  press('Menu')
  await window.click('menuitem', 'Duplicate')
  await window.sees('AI agents now reach db copy through its folder')

  const { resolved } = await state()
  const copy = Object.keys(resolved).find(id => resolved[id].effective.label.name === 'db copy')
  await shareHost(window, copy)
  await until(async () => (await state()).hosts[copy].label.name === 'db copy')
  await listHasFocus()
  press('Delete')
  await window.click('button', 'Delete host')
  await until(async () => !(await state()).resolved[copy])
  await window.vanishes('[role=alertdialog]')

  mkdirSync(`${process.env.HOME}/.ssh`, { recursive: true })
  writeFileSync(`${process.env.HOME}/.ssh/config`, 'Host mail shop\nUser anna')
  await window.click('button', 'Import and export')
  await window.click('menuitem', 'Import from an SSH configuration…')
  await window.click('button', 'Import 2 hosts')
  await window.sees('AI agents now reach 2 more servers through their folders')
  await dialogIsGone(window)
  await window.run(() => document.querySelector('[role=listbox]').focus())
})

// Once a minute velith forgets the terminals that agents have lost.
const isLost = /^!(The user took this terminal over|No such terminal)/

test("an agent's terminal opens behind what shows, and can be taken over", async () => {
  await shareHost(window, hostId, { commands: 'ask' })
  const open = async () => {
    const focus = await focusOf(window)
    await window.run(() => {
      globalThis.hasLeft = false
      document.activeElement.addEventListener('blur', () => (hasLeft = true))
    })
    const { terminal_id } = JSON.parse(await agent.use('open_terminal', { server: 'web' }))
    assert.deepEqual([await focusOf(window), await window.run(() => hasLeft)], [focus, false])
    return terminal_id
  }
  await listHasFocus()
  const first = await open()
  assert.deepEqual(await stripOf(window), ['web'])
  press('alt+1')
  await hasPrompt(window, 'web')
  await window.sees('Shop agent is using this terminal')
  const second = await open()
  assert.deepEqual(await stripOf(window), ['web*', 'web (1)'])

  const refused = agent.use('terminal_send', { terminal_id: second, text: 'exit\n' })
  await answer('Into the tab web (1)', 'Deny')
  assert.match(await refused, /denied/)
  const sent = agent.use('terminal_send', { terminal_id: first, text: 'expr 6 + 36\n' })
  await answer('expr 6 + 36⏎', 'Allow once')
  assert.match(await sent, /^Sent/)
  await shows(window, '42')
  // Without UTF-8, the bytes of the last one are Alt+E, Alt+1 and Alt+#. As these keys it would run "# rm x".
  for (const input of [
    { key: 'up', enter: true },
    { text: '!1\n' },
    { text: '\x1b1\x1b#' },
    { text: '\x1b[A\x1b[13u' },
    { text: '屣' },
  ]) {
    const recalled = agent.use('terminal_send', { terminal_id: first, ...input })
    await answer('run it unread', 'Deny')
    assert.match(await recalled, /denied/)
  }
  const mark = `/tmp/print-${process.pid}`
  // Together these make a command that none of them shows, so each question shows what is there, and what was typed
  // before and can still run: the terminal needn't show that.
  let unrun = ''
  for (const [input, there, keys = input.text.replaceAll('\n', '⏎')] of [
    [{ text: 'touch kept-copy' }, '$'],
    [{ text: '\x7f'.repeat(5) }, '$ touch kept-copy', '⌫'.repeat(5)],
    [{ key: 'ctrl_c' }, '$ touch kept', '^C'],
    [{ text: 'stty -echo\n' }, '$'],
    [{ text: 'touch kept' }, '$'],
    [{ key: 'enter' }, '$', '⏎'],
    [{ text: 'stty echo; PS1=\\$; PS2=+\n' }, '$'],
    [{ text: 'for i in 1\ndo\n:\n:\n:\n' }, '$'],
    [{ text: 'done\n' }, '$for i in 1\n+do\n+:\n+:\n+:\n+'],
    [{ text: 'cat >/dev/null\n' }, '$'],
    [{ text: 'a\u202egnp.exe\n' }, 'null', 'a⟨U+202E⟩gnp.exe⏎'],
    [{ key: 'ctrl_c' }, 'a⇄gnp.exe', '^C'],
    [{ text: `touch kept;${' '.repeat(200)}ls` }, '$', 'touch kept;⟨200 blanks⟩ls'],
    [{ key: 'ctrl_c' }, '$touch kept;⟨200 blanks⟩ls', '^C'],
    [{ text: `until test -e ${mark}; do sleep .1; done; printf %0900d 7\n` }, '$'],
  ]) {
    const typed = agent.use('terminal_send', { terminal_id: first, ...input })
    await questionShows(`Keys\n${keys}\n`)
    const label = 'Typed before, and can still run'
    const question = await questionShows(unrun ? `${there}\n${label}\n${unrun}\n` : there)
    assert.equal(question.includes(label), unrun !== '')
    await answer(keys, 'Allow once')
    assert.match(await typed, /^Sent/)
    if (!unrun.startsWith('for')) unrun = keys.endsWith('⏎') && !keys.startsWith('for') ? '' : unrun + keys
    else if (keys === 'done⏎') unrun = ''
  }
  const typed = agent.use('terminal_send', { terminal_id: first, key: 'ctrl_c' })
  await questionShows('Keys\n^C\n')
  await focusIsOn(window, 'Deny')
  const placeOfButtons = () =>
    window.run(() => document.querySelector('[role=alertdialog] footer').getBoundingClientRect().y)
  const place = await placeOfButtons()
  writeFileSync(mark, '')
  await questionShows('0007')
  assert.equal(await placeOfButtons(), place, 'what a terminal prints moves the buttons')
  rmSync(mark)
  await answer('0007', 'Allow once')
  assert.match(await typed, /^Sent/)
  await hasPrompt(window, 'web') // the menu opens at the cursor, and not while that moves
  press('Menu')
  await chooseItem(window, 'Take over')
  await window.seesNoMore('is using this terminal')
  assert.match(await agent.use('terminal_read', { terminal_id: first }), isLost)

  await agent.use('close_terminal', { terminal_id: second })
  press('alt+2')
  await window.find('button', 'Reconnect')
  press('alt+1')
  await hasPrompt(window, 'web')
})

test("an agent's terminal can be taken over in a window of its own", async () => {
  const { terminal_id } = JSON.parse(await agent.use('open_terminal', { server: 'web' }))
  press('alt+3')
  await hasPrompt(window, 'web (2)')
  press('ctrl+shift+n')
  const other = await detachedPageOf(window, 'web (2)')
  await hasTheFocus(other)
  await other.sees('Shop agent is using this terminal')
  const typed = agent.use('terminal_send', { terminal_id, key: 'enter' })
  await questionShows('This tab is in another window')
  for (const { id } of (await state()).approvals)
    await window.call('agents_answer_approval', { id, answer: 'deny' })
  assert.match(await typed, /denied/)
  await other.click('button', 'Take over')
  await other.seesNoMore('is using this terminal')
  assert.match(await agent.use('terminal_read', { terminal_id }), isLost)

  await pick(other, 'anna@cellar.example')
  await other.click('button', 'New host')
  await other.type('Name', 'cellar')
  await other.click('combobox', 'Folder')
  await other.click('option', 'Production')
  await other.click('button', 'Add host')
  await window.sees('AI agents now reach cellar through its folder')
  await closeAnyway(other)
  await modelHasWindows(window, 1)
  await window.call('show_main_window')
  await hasTheFocus(window)
  press('alt+1')
  await hasPrompt(window, 'web')
})

test('questions that appear while somebody types take no key, and no early click', async t => {
  // The page notes what it sees: a busy machine can make a pause that nobody meant.
  await window.run(() => {
    globalThis.keys = { last: 0, lines: 0, hasPaused: false }
    addEventListener(
      'keydown',
      ({ key }) => {
        keys.lines += key === 'Enter'
        keys.hasPaused ||= keys.last > 0 && performance.now() - keys.last > 450
        keys.last = performance.now()
      },
      true,
    )
  })
  const lines = Array.from({ length: 60 }, (_, number) => `line ${number}\n`).join('')
  const names = { '\n': 'Return', ' ': 'space', '>': 'greater' }
  const strokes = [...`cat >typed\n${lines}`].map(character => names[character] ?? character)
  const typing = promisify(execFile)('xdotool', ['key', '--delay', '12', ...strokes])
  await until(() => window.run(() => keys.last > 0))
  const results = Array.from({ length: 10 }, (_, number) => run(`touch ran${number}`))
  await typing
  await until(
    () => window.run(() => keys.lines),
    count => count === 61,
  )
  const isAsTyped = !(await window.run(() => keys.hasPaused))
  if (isAsTyped) await questionShows('1 of 10')

  // Each is denied at once, and the next one's "Allow once" is pressed in the moment that it appears.
  await window.run(() => {
    const pressed = new WeakSet(document.querySelectorAll('[role=alertdialog] button'))
    globalThis.presser = new MutationObserver(() => {
      const button = [...document.querySelectorAll('[role=alertdialog] button')].at(-1)
      if (button && !pressed.has(button) && pressed.add(button)) button.click()
    })
    presser.observe(document.body, { childList: true, subtree: true })
  })
  for (const { id } of (await state()).approvals) {
    await questionShows('touch ran')
    await window.call('agents_answer_approval', { id, answer: 'deny' })
  }
  for (const result of await Promise.all(results)) assert.match(result, /denied|waiting_for_approval/)
  await window.vanishes('[role=alertdialog]')
  await window.run(() => presser.disconnect())
  if (!isAsTyped) return t.diagnostic('the keys paused by themselves, so what they typed was not compared')
  await focusIsOn(window, 'terminal web')
  press('ctrl+d')
  const typed = async () => JSON.parse(await agent.use('read_file', { server: 'web', path: 'typed' })).content
  await until(typed, content => content === lines)
})

test('the second half of a double click neither answers the next question nor lets a blank answer it', async () => {
  const results = []
  for (const name of ['one', 'two']) {
    results.push(run(`touch ${name}`))
    await until(async () => (await state()).approvals.length === results.length)
  }
  await questionShows('touch one')
  await focusIsOn(window, 'Deny')
  await pointer.moveTo(window, '[role=alertdialog] footer > div > span > button:last-child')
  pointer.click(1, 2)
  await questionShows('touch two')
  await focusIsIn(window, '[role=alertdialog]')
  assert.equal(await focusOf(window), 'Deny')
  press('space')
  const answers = await Promise.all(results)
  assert.match(answers[0], /^exit_code: 0/)
  assert.equal(answers[1], '!The user denied this in velith.')
})

const commandsOf = async name => {
  const listed = await agent.use('list_servers')
  return listed.startsWith('{') && JSON.parse(listed).servers.find(server => server.name === name)?.commands
}

test('what was shared is taken back, blocked and given again', async () => {
  await openSection()
  const share = async (line, button) => {
    await clickInRow(window, line, 'Change')
    await window.click('button', button)
    await until(() => window.run(() => document.querySelectorAll('[role=dialog]').length === 1))
  }
  assert.equal(await commandsOf('web'), 'ask')
  await share('web', "Use the folder's share")
  assert.equal(await commandsOf('web'), 'rules')
  await share('Production', 'Stop sharing')
  assert.equal(await commandsOf('web'), false)
  await window.sees('Nothing is shared')

  await shareHost(window, hostId)
  const running = run('sleep 1000')
  await until(() => server.runs('sleep'))
  await share('web', 'Block')
  assert.match(await running, /^exit_code: unknown/)
  assert.match(await run('id'), /^!No shared server has that id or name/)
  await window.sees('Blocked')
  await share('web', 'Save')
  assert.equal(await commandsOf('web'), 'ask')
})

test('an agent that asks without end loses its key', async () => {
  const { url, token } = await letAgentsIn(window, 'Eager')
  const eager = await connectAgent({ url, token })
  const asked = Array.from({ length: 3 }, (_, i) =>
    eager.use('run_command', { server: 'web', command: `touch eager${i}` }),
  )
  await answer('Eager wants to run a command', 'Revoke key…')
  await window.sees('Revoke the key of Eager?')
  await focusIsOn(window, 'Cancel')
  await choose('Revoke key')
  for (const result of await Promise.all(asked)) assert.match(result, /^!velith withdrew the request/)
  await window.vanishes('[role=alertdialog]')
  await assert.rejects(eager.use('list_servers'), /Unknown access key/)
  // The agent hears of its key's end before the last of its actions is written down.
  await until(async () => {
    const activity = await window.call('agents_list_activity')
    return activity.filter(entry => entry.agentName === 'Eager').length === asked.length
  })
})

test('the activity is exported, and cleared', async () => {
  const path = `${process.env.HOME}/activity.json`
  await window.click('button', 'Export')
  await chooseFile('Save the activity', path)
  await window.sees('Activity exported')
  assert.deepEqual(JSON.parse(readFileSync(path, 'utf8')), await window.call('agents_list_activity'))
  await window.click('button', 'Clear')
  await window.click('button', 'Clear activity')
  await window.sees('Agents have done nothing yet')
  assert.deepEqual(await window.call('agents_list_activity'), [])
})

test('a question names the login that the person has chosen for the server', async () => {
  await closeSection()
  const chosen = await storeHost(window, server, 'chosen', { authType: 'none' })
  await window.reload()
  await pick(window, 'chosen')
  await window.click('checkbox', 'Remember for this host')
  await window.type('User', 'root')
  await window.type('Password', 'secret')
  await window.click('button', 'Connect')
  await hasPrompt(window, 'chosen')
  const isStored = login => login.hostId === chosen && login.isStored
  await until(async () => (await window.call('vm_list_logins')).some(isStored))

  // The dialog tells the back end first as whom the person signs in there: that is what sharing confirms.
  await window.click('link', 'Hosts')
  await fromRowMenu(window, 'chosen', 'AI agent')
  await window.sees('What agents may do')
  await window.click('button', 'Save')
  await dialogIsGone(window)
  const { client, use } = await connectAgent(await letAgentsIn(window))
  for (const command of ['id -un', 'id -un; true']) {
    const result = use('run_command', { server: chosen, command })
    await answer(`root@127.0.0.1:${server.port}`, 'Allow once')
    assert.match(await result, /stdout:\nroot\n/)
  }
  await client.close()
})

test('agents work as another user than usual only once somebody has signed in for them', async () => {
  const bare = await storeHost(window, server, 'bare', { authType: 'none' })
  await window.reload()
  const signInAs = async user => {
    await window.type('User', user)
    await window.type('Password', 'secret')
    await window.click('button', 'Connect')
  }
  await pick(window, 'bare')
  await signInAs('root')
  await hasPrompt(window, 'bare')

  await shareHost(window, bare)
  const { client, use } = await connectAgent(await letAgentsIn(window, 'Climber'))
  const whoAmI = () => use('run_command', { server: bare, command: 'id -un' })
  assert.match(await whoAmI(), /^!The user has not signed in to "bare" for agents/)
  const opened = use('open_terminal', { server: bare })
  await pressNotice(window, 'Show')
  await window.sees('The AI agent Climber has opened this tab')
  await signInAs('root')
  await opened
  await shows(window, '#')
  assert.match(await whoAmI(), /stdout:\nroot\n/)
  await client.close()
})

test('a login that is remembered for another user reaches agents once the person has confirmed it', async () => {
  const own = await storeHost(window, server, 'own', { authType: 'none' })
  const theirs = await storeHost(window, server, 'theirs', { authType: 'none' })
  await window.reload()
  const signInAsRoot = async () => {
    await window.click('checkbox', 'Remember for this host')
    await window.type('User', 'root')
    await window.type('Password', 'secret')
    await window.click('button', 'Connect')
  }
  await shareHost(window, own)
  await shareHost(window, theirs)
  const { client, use } = await connectAgent(await letAgentsIn(window, 'Riser'))
  const whoAmI = server => use('run_command', { server, command: 'id -un' })
  const waits = async id => (await state()).resolved[id].leadsTo

  await pick(window, 'own')
  await signInAsRoot()
  await hasPrompt(window, 'own')
  await until(() => waits(own))
  assert.match(await whoAmI(own), /^!The user has yet to confirm/)
  await pressNotice(window, 'Show')
  await window.sees('It leads to root@127.0.0.1')
  await window.click('button', 'Confirm')
  await dialogIsGone(window)
  assert.match(await whoAmI(own), /stdout:\nroot\n/)

  const opened = use('open_terminal', { server: theirs })
  await pressNotice(window, 'Show')
  await signInAsRoot()
  assert.match(await opened, /terminal_id/)
  assert.match(await whoAmI(theirs), /stdout:\nroot\n/)
  assert.equal(await waits(theirs), undefined)
  await client.close()
})

test('where a server leads is confirmed only as the person has read it', async () => {
  const login = { host: '10.0.0.1', port: 22, username: 'anna', authType: 'none' }
  const gate = await window.storeRecord('cache_encrypted_host', { name: 'gate', ...login })
  const behind = { name: 'behind', ...login, jumpHostIds: [gate] }
  const id = await window.storeRecord('cache_encrypted_host', behind)
  await window.reload()
  await window.click('link', 'Hosts')
  await window.sees('behind')
  await shareHost(window, id)
  await change(gate, { host: 'one.example' })
  await fromRowMenu(window, 'behind', 'AI agent')
  await window.sees('It leads to anna@10.0.0.1 through anna@one.example now')
  await change(gate, { host: 'two.example' })
  await window.click('button', 'Confirm')
  await window.sees('were changed again meanwhile')
  await window.sees('through anna@two.example')
  assert.ok((await state()).resolved[id].leadsTo)
  await window.click('button', 'Confirm')
  await dialogIsGone(window)
  assert.equal((await state()).resolved[id].leadsTo, undefined)
})

test("one no is enough for all questions of an agent's terminals, which name the agent", async t => {
  const stranger = await startServer()
  t.after(stranger.stop)
  const login = { authType: 'password', password: 'secret', sshKeyId: undefined }
  const id = await storeHost(window, stranger, 'stranger', login)
  await window.reload()
  await shareHost(window, id, { commands: 'ask' })
  const { client, use } = await connectAgent(await letAgentsIn(window, 'Pest'))
  const open = () => use('open_terminal', { server: id })
  const both = Promise.all([open(), open()])
  await questionShows('For the AI agent Pest')
  await focusIsOn(window, 'Cancel')
  press('Escape')
  for (const answer of await both) assert.match(answer, /^!The terminal was closed/)
  assert.match(await open(), /^!The user has just said no/)
  assert.equal(await window.has('[role=alertdialog]'), false)
  await client.close()
})

test("what is typed into all panes reaches no agent's terminal", async () => {
  const paned = await storeHost(window, server, 'paned')
  await window.reload()
  await connect(window, 'paned')
  await shareHost(window, paned)
  const { client, use } = await connectAgent(await letAgentsIn(window, 'Reader'))
  const { terminal_id } = JSON.parse(await use('open_terminal', { server: paned }))
  const [own, theirs] = await Promise.all(['paned', 'paned (1)'].map(title => tabCalled(window, title)))
  const placement = { kind: 'beside', target: own.id, side: 'right' }
  await window.call('session_place_pane', { tabId: theirs.id, placement })
  await window.sees('Reader is using this terminal')
  press('ctrl+shift+b')
  await window.sees('What you type goes to all panes')
  await window.run(() => document.querySelector('section[aria-label=paned] textarea').focus())
  await focusIsOn(window, 'terminal paned')
  enter('echo typed-$((7 * 7))')
  await shows(window, 'typed-49')
  assert.match(await use('terminal_send', { terminal_id, text: 'echo own-$((8 * 8))\n' }), /^Sent/)
  await shows(window, 'own-64')
  assert.doesNotMatch(await use('terminal_read', { terminal_id, screen: true }), /typed/)
  await client.close()
})

test('whoever reads keys for a program learns that it has ended, and that a shell would run them', async () => {
  await shareHost(window, hostId, { commands: 'ask' })
  const { client, use } = await connectAgent(await letAgentsIn(window, 'Timer'))
  const { terminal_id } = JSON.parse(await use('open_terminal', { server: hostId }))
  const type = text => use('terminal_send', { terminal_id, text })
  const end = `/tmp/end-${process.pid}`
  const started = type(`until test -e ${end}; do date; sleep .1; done\n`)
  await answer('until test', 'Allow once')
  assert.match(await started, /^Sent/)

  const typed = type('touch ran\n')
  await questionShows('touch ran')
  // Whoever has read the question presses "Allow once" just as the program ends. What that prints before is no news.
  const wasCalm = await window.run(async () => {
    const hasNews = () => document.querySelector('[role=alertdialog]').innerText.includes('has changed since')
    await new Promise(resolve => setTimeout(resolve, 4000))
    if (hasNews()) return false
    const presser = new MutationObserver(() => {
      if (!hasNews()) return
      presser.disconnect()
      document.querySelector('[role=alertdialog] footer > div > span > button:last-child').click()
    })
    presser.observe(document.body, { childList: true, subtree: true })
    return true
  })
  assert.ok(wasCalm)
  writeFileSync(end, '')
  await questionShows('a shell gets these keys now')
  rmSync(end)
  for (const { id } of (await state()).approvals)
    await window.call('agents_answer_approval', { id, answer: 'deny' })
  assert.match(await typed, /denied/)
  await client.close()
})
