// Real agents, and a page that plays the user for them. The clients' packages lie in tools/node.
import { createRequire } from 'node:module'

import { freePort } from './driver.mjs'
import { focusIsOn } from './person.mjs'
import { openTerminal } from './server.mjs'

const require = createRequire(new URL('../../tools/node/', import.meta.url))

/** The protocol's two packages: the first knows only the handshake, the second also the generation without it. */
export const clients = {
  sdk: () => ({
    ...require('@modelcontextprotocol/sdk/client/index.js'),
    ...require('@modelcontextprotocol/sdk/client/streamableHttp.js'),
  }),
  client: () => require('@modelcontextprotocol/client'),
}

/** `use` gives a tool's text, with "!" before an error. */
export async function connectAgent({ url, token }, load = clients.sdk, options) {
  const { Client, StreamableHTTPClientTransport } = load()
  const client = new Client({ name: 'test', version: '1' }, options)
  const requestInit = { headers: { Authorization: `Bearer ${token}` } }
  const transport = new StreamableHTTPClientTransport(new URL(url), { requestInit })
  await client.connect(transport)
  const use = async (name, args) => {
    const { content, isError } = await client.callTool({ name, arguments: args })
    return (isError ? '!' : '') + content[0].text
  }
  return { client, transport, use }
}

/** Answers the question that shows, once it takes clicks. */
export async function allowOnce(window) {
  await focusIsOn(window, 'Deny')
  await window.click('button', 'Allow once')
}

/** Switches agents on, on a free port, and makes a key. */
export async function letAgentsIn(window, name = 'Bot') {
  let state
  do {
    await window.call('agents_set_port', { port: await freePort() })
    state = await window.call('agents_set_enabled', { enabled: true })
  } while (state.listenError) // somebody else was faster
  const { token } = await window.call('agents_create_key', { name })
  return { url: `http://127.0.0.1:${state.port}/mcp`, token }
}

export const shareHost = (window, hostId, share) =>
  window.call('agents_set_host_share', {
    hostId,
    share: {
      commands: 'full',
      files: 'readWrite',
      label: { name: 'web', hostname: '127.0.0.1', port: 22 },
      ...share,
    },
  })

/** From now on the agents' hosts are signed in to with their own logins, without a question. */
const prepareHosts = window =>
  window.run(async () => {
    await velith.listen('agents://prepare-host', ({ payload: { requestId } }) => {
      const value = { jumpOverrideIdentityIds: {}, hardwareKeyTeamIds: [] }
      void velith.call('agents_bridge_answer', { requestId, value })
    })
  })

/** Opens a vault behind the page's back, so that the page leaves agents to the test. */
export async function playUser(window) {
  await window.canBeUsed() // a page that still starts would find the vault
  await window.call('cache_init_device')
  await window.call('km_local_vault_create', { input: { password: null, displayName: 'Test' } })
  await prepareHosts(window)
}

/** Agents reach only servers whose key the user has confirmed. */
export async function connectOnce(window, hostEntryId) {
  await openTerminal(window, hostEntryId, 'once')
  await window.call('ssh_disconnect', { sessionId: 'once' })
}
