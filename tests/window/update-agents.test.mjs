import assert from 'node:assert/strict'
import { test } from 'node:test'

import { connectAgent, letAgentsIn, shareHost } from './agent-client.mjs'
import { until } from './driver.mjs'
import { press, stripIs } from './person.mjs'
import { bringMandatoryUpdate, openWithTerminal } from './release-service.mjs'

test("a mandatory update waits for an agent's command, which no tab shows", async t => {
  // Agents reach only servers whose key is known.
  const { service, server, window, hostId } = await openWithTerminal(t)
  press('ctrl+shift+w')
  await stripIs(window)
  const agent = await connectAgent(await letAgentsIn(window))
  await shareHost(window, hostId)
  const run = command => agent.use('run_command', { server: 'web', command })
  const running = run('until [ -e end ]; do sleep 0.1; done; echo whole')
  await until(() => server.runs('sleep'))

  await bringMandatoryUpdate({ service, window }, 'AI agents are done')
  await run('touch end')
  assert.match(await running, /whole/)
  await service.runs('1.4.2')
})
