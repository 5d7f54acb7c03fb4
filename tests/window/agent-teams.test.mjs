// Agents on a team's server: what the team says holds, whatever its member has shared.
import assert from 'node:assert/strict'
import { after, before, test } from 'node:test'

import { allowOnce, connectAgent, letAgentsIn, shareHost } from './agent-client.mjs'
import { openWindow, until } from './driver.mjs'
import { choose, dialogIsGone, fromRowMenu } from './lists.mjs'
import { focusIsIn, hasPrompt, pick, press, pressNotice } from './person.mjs'
import { chooseServer, signUp } from './server-account.mjs'
import { startServer } from './server.mjs'
import { startStandIn, trustArgument } from './stand-in.mjs'

let window, standIn, server, agent, hostId, teamId

const state = () => window.call('agents_get_state')
const run = () => agent.use('run_command', { server: 'web', command: 'id -un' })
const forbidden = "!This server's team does not allow AI agents."

/** What the team's own agents' policy says, once the back end has it. */
async function allow(agents) {
  await standIn.test('team', { teamId, policy: { agents } })
  await until(
    async () => (await state()).resolved[hostId],
    ({ active, effective }) =>
      active === (agents !== null) && effective.commands === (agents?.limits?.commands ?? 'full'),
  )
}

async function openShareDialog() {
  await focusIsIn(window, '[role=listbox]')
  press('Home', 'Menu')
  await window.click('menuitem', 'AI agent')
  await window.sees('What agents may do')
}

before(async () => {
  standIn = await startStandIn('--log')
  const trust = await standIn.test('trust')
  ;[window, server] = await Promise.all([openWindow(trustArgument(trust)), startServer()])
  await chooseServer(window, standIn.url)
  await signUp(window, standIn, { email: 'anna@example.com', password: 'Quagga!4711' })

  await window.click('link', 'Teams')
  await window.click('button', 'New team')
  await window.type('Name', 'Ops')
  await window.click('button', 'Create team')
  await dialogIsGone(window)
  await window.click('button', 'Switch team')
  await window.click('menuitem', 'Ops')
  await window.click('button', 'New host')
  const login = { Name: 'web', Address: '127.0.0.1', Port: server.port, User: 'anna', Password: 'secret' }
  for (const [field, text] of Object.entries(login)) await window.type(field, String(text))
  await window.click('button', 'Add host')
  await dialogIsGone(window)
  await pick(window, 'web')
  await window.click('button', 'Trust and connect')
  await hasPrompt(window, 'web')
  press('ctrl+shift+w')
})
after(async () => {
  await agent?.client.close()
  server.stop()
  await window.close()
  await standIn.stop()
})

test('a team that allows no agents is named where its server is shared, and no command runs', async () => {
  agent = await connectAgent(await letAgentsIn(window))
  await openShareDialog()
  await window.sees("The team doesn't allow AI agents.")
  await window.click('radio', 'Run freely')
  await window.click('radio', 'Read and write')
  await window.click('button', 'Save')
  await dialogIsGone(window)
  const [[id, { label }]] = Object.entries((await state()).hosts)
  ;[hostId, teamId] = [id, label.teamId]
  assert.equal(label.teamName, 'Ops')
  assert.equal(await run(), forbidden)
  assert.match(await agent.use('list_servers'), /^No servers are shared/)
})

test("the team's caps lower a share, and both show", async () => {
  await allow({ limits: { commands: 'ask', files: 'read' } })
  const [{ commands, files, team }] = JSON.parse(await agent.use('list_servers')).servers
  assert.deepEqual([commands, files, team], ['ask', 'read', 'Ops'])
  await openShareDialog()
  await window.sees('The team allows less than is set here. This is what applies:')
  await window.sees('Commands: Ask every time · Files: Read')
  assert.ok(
    await window.run(
      () => document.querySelector('[role=radio][aria-checked=true]').innerText === 'Run freely',
    ),
  )
  await window.click('button', 'Cancel')
  await dialogIsGone(window)

  const running = run()
  await window.sees('wants to run a command')
  await allowOnce(window)
  assert.match(await running, /anna/)
})

test('a team that takes its permission back ends what agents have there', async () => {
  await allow({})
  assert.match(await run(), /anna/)
  const { terminal_id } = JSON.parse(await agent.use('open_terminal', { server: 'web' }))
  press('alt+1')
  await window.sees('Bot is using this terminal')

  /** What the page answers to a question about the server. */
  const ask = async event => {
    const calls = await window.watchCalls()
    const payload = { hostId, agentName: 'Bot', levels: {}, requestId: event }
    await window.call('plugin:event|emit', { event: `agents://${event}`, payload })
    const answers = async () => (await calls()).filter(([name]) => name === 'agents_bridge_answer')
    const [[, { value, error }]] = await until(answers, answers => answers.length > 0)
    return error ?? value
  }
  assert.equal(await ask('confirm-route'), null)

  await allow(null)
  await window.seesNoMore('is using this terminal')
  assert.match(await agent.use('terminal_read', { terminal_id }), /^!No such terminal/)
  assert.equal(await run(), forbidden)
  for (const event of ['confirm-route', 'prepare-host', 'open-terminal'])
    assert.equal(await ask(event), 'A team on the way to this server does not allow AI agents.')
})

test('a server that moves gives agents no more than they had, and the limits of its new team hold before', async () => {
  await allow({ limits: { commands: 'ask', files: 'read' } })
  const rightsOf = ({ commands, files }) => [commands, files]
  const move = async () => {
    await window.click('link', 'Hosts')
    await fromRowMenu(window, 'web', 'Move to…')
    const calls = await window.watchCalls()
    await window.click('button', 'Move')
    await pressNotice(window, 'Show')
    return (await calls()).map(([name, args]) => [name, JSON.stringify(args)])
  }
  await move()
  const { hosts, resolved } = await state()
  assert.deepEqual(
    [rightsOf(hosts[hostId]), rightsOf(resolved[hostId].effective), hosts[hostId].label.teamId],
    [['ask', 'read'], ['ask', 'read'], undefined],
  )

  await shareHost(window, hostId, {})
  const calls = await move()
  // The server's answer about the first move changes the host's row too, without the team's id.
  const at = (command, text = '') =>
    calls.findIndex(([name, args]) => name === command && args.includes(text) && args.includes(teamId))
  const limited = at('agents_update_labels')
  const stored = at('cache_execute_sql_batch', 'UPDATE cache_encrypted_host')
  assert.ok(limited >= 0 && limited < stored, `${limited} ${stored}`)
  assert.deepEqual(rightsOf((await state()).resolved[hostId].effective), ['ask', 'read'])
})

test('a copy has no share of its own, and the person hears which agents reach it through its folder', async () => {
  const folderId = await window.storeRecord('cache_encrypted_folder', { name: 'Lab' })
  await window.reload()
  const grant = { commands: 'ask', files: 'none', label: { name: 'Lab' } }
  await window.call('agents_set_folder_grant', { folderId, grant })
  await window.click('link', 'Hosts')
  await fromRowMenu(window, 'web', 'Copy to…')
  await choose(window, 'Folder', 'Lab')
  await window.click('button', 'Copy')
  await window.sees('AI agents now reach web through its folder')
  assert.deepEqual(Object.keys((await state()).hosts), [hostId])
})
