import assert from 'node:assert/strict'
import { test } from 'node:test'

import { connectAgent, letAgentsIn, shareHost } from './agent-client.mjs'
import { until } from './driver.mjs'
import { connect, press, storeHost, stripIs } from './person.mjs'
import { record, startReleaseService } from './release-service.mjs'
import { startServer } from './server.mjs'

test("a mandatory update waits for an agent's command, which no tab shows", async t => {
  const [service, server] = await Promise.all([startReleaseService(), startServer()])
  t.after(() => (service.stop(), server.stop()))
  service.publish('1.4.1')
  const window = await service.openWindow()
  t.after(() => window.kill())
  await window.openVault()
  await until(() => record()?.lastAutomaticCheckDay)
  const hostId = await storeHost(window, server, 'web')
  await window.reload()
  await connect(window, 'web') // agents reach only servers whose key is known
  press('ctrl+shift+w')
  await stripIs(window)
  const agent = await connectAgent(await letAgentsIn(window))
  await shareHost(window, hostId)
  const run = command => agent.use('run_command', { server: 'web', command })
  const running = run('until [ -e end ]; do sleep 0.1; done; echo whole')
  await until(() => server.runs('sleep'))

  service.publish('1.4.2', { mandatory: true })
  press('ctrl+comma')
  await window.click('tab', 'Version')
  await window.click('button', 'Check for updates')
  await window.sees('velith restarts as 1.4.2 once your AI agents are done.')
  press('Escape')
  await run('touch end')
  assert.match(await running, /whole/)
  await service.runs('1.4.2')
})
