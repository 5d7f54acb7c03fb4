import assert from 'node:assert/strict'
import { hash } from 'node:crypto'
import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { after, before, test } from 'node:test'

import { data, logs } from './device.mjs'
import { openWindow, until } from './driver.mjs'

let window
before(async () => {
  window = await openWindow()
  await window.sees('Create local account') // the page goes there by itself as it starts
})
after(() => window.close())

test('commands answer, and refuse wrong arguments in words', async () => {
  assert.match(await window.call('system_os_label'), /^Debian GNU\/Linux/)
  const bytes = await window.call('generate_random_bytes', { length: 16 })
  assert.equal(bytes.length, 16)
  assert.ok(bytes.every(byte => Number.isInteger(byte) && byte >= 0 && byte < 256))
  assert.deepEqual(await window.call('generate_random_bytes', { length: 0 }), [])
  const refused = 'invalid args `length` for command `generate_random_bytes`: '
  for (const [args, text] of [
    [{}, `${refused}command generate_random_bytes missing required key length`],
    [{ length: '16' }, `${refused}invalid type: string "16", expected usize`],
    ['{"length":1,"length":2}', `${refused}duplicate field \`length\``],
    [{ length: 1048577 }, 'length is too large'],
  ])
    assert.equal(await window.call('generate_random_bytes', args), text)
})

test('what a window may not call, or nobody answers, is told apart', async () => {
  assert.equal(await window.call('no_such'), 'Command no_such not allowed by ACL')
  assert.equal(await window.call('plugin:window|destroy'), 'Command plugin:window|destroy not allowed by ACL')
  assert.equal(await window.call('plugin:tray|new'), 'Command new not found')
})

test('a text for arguments keeps its numbers and the order of its members', async () => {
  const store = { store: 'settings.local.json', key: 'k' }
  const value = '{"b":18446744073709551615,"a":1.5,"__proto__":[true]}'
  await window.call('plugin:store|set', JSON.stringify(store).replace('}', `,"value":${value}}`))
  assert.equal(await window.call('plugin:store|get', JSON.stringify(store)), value)
})

test('an answer always comes before the event that was sent after it', async () => {
  const wrong = await window.run(async () => {
    let wrong = 0
    for (let i = 0; i < 1000; ++i) {
      let answered = false
      let heard
      const event = new Promise(resolve => (heard = resolve))
      const release = await velith.listen('b', () => heard(answered))
      velith.call('plugin:event|emit', { event: 'a', payload: 0 }).then(() => (answered = true))
      velith.call('plugin:event|emit', { event: 'b', payload: 0 })
      if (!(await event)) ++wrong
      await release()
    }
    return wrong
  })
  assert.equal(wrong, 0)
})

test('an event reaches those who listen for it here, with its payload whole', async () => {
  const heard = await window.run(async () => {
    const heard = []
    await velith.listen('e', ({ event, payload }) => heard.push([event, payload]))
    const send = (target, payload) => velith.call('plugin:event|emit_to', { target, event: 'e', payload })
    await velith.call('plugin:event|emit', {
      event: 'e',
      payload: "it's \\ \u2028 \0 \n </script>",
    })
    await send({ kind: 'AnyLabel', label: 'other' }, 'not for us')
    await send({ kind: 'AnyLabel', label: 'main' }, { a: [null] })
    return heard
  })
  assert.deepEqual(heard, [
    ['e', "it's \\ \u2028 \0 \n </script>"],
    ['e', { a: [null] }],
  ])
})

test('the page knows its service and can not change that', async () => {
  const record = await window.run(() => {
    try {
      window.__VELITH_ENVIRONMENT__ = 1
      delete window.__VELITH_ENVIRONMENT__
      window.__VELITH_ENVIRONMENT__.apiUrl = 1
    } catch {}
    return JSON.stringify(window.__VELITH_ENVIRONMENT__)
  })
  assert.equal(
    record,
    '{"environment":"prod","apiUrl":"https://api.velith.invalid","releaseApiUrl":"https://api.velith.invalid","buildChannel":null,"deeplinkScheme":"velith"}',
  )
})

test('no script of another origin, and none in the document, runs in the page', async () => {
  const { policy, ran } = await window.run(
    () =>
      new Promise(done => {
        addEventListener('securitypolicyviolation', event =>
          done({
            policy: event.originalPolicy,
            ran: window.ranInline === true,
          }),
        )
        const script = document.createElement('script')
        script.textContent = 'window.ranInline = true'
        document.head.append(script)
      }),
  )
  assert.equal(ran, false)
  const directives = policy.split(';').map(directive => directive.trim())
  assert.equal(directives.length, 10)
  const sources = directives
    .find(directive => directive.startsWith('script-src'))
    .split(' ')
    .slice(1)
  assert.deepEqual(sources.slice(0, 2), ["'self'", "'wasm-unsafe-eval'"])
  const digests = sources.slice(2)
  const page = `${process.env.BUILD_FOLDER}/src/lib/assets/page`
  const ofScripts = readdirSync(page, { recursive: true })
    .filter(name => name.endsWith('.js'))
    .map(name => `'sha256-${hash('sha256', readFileSync(`${page}/${name}`), 'base64')}'`)
  assert.deepEqual(digests, ofScripts.toSorted())
})

test('the page stays where it is, and the log tells who wanted to go', async () => {
  const before = await window.run(() => location.href)
  await window.run(() => void (location.href = 'https://example.com/a?b'))
  await until(() => logs().includes("[NavGuard] Refused navigation of 'main' to https://example.com\n"))
  assert.equal(await window.run(() => location.href), before)
})

test('addresses without a file lead to the document', async () => {
  for (const [path, type] of [
    ['/icon.svg', 'image/svg+xml'],
    ['/hosts', 'text/html'],
    ['/', 'text/html'],
  ]) {
    await window.ask('POST', '/url', { url: `velith-app://localhost${path}` })
    assert.equal(await window.run(() => document.contentType), type)
  }
  await window.pageIsReady()
})

test('the stores are open, and a change is on the disk at once', async () => {
  const store = 'shortcuts.local.json'
  const path = `${data}/${store}`
  const changes = await window.run(async store => {
    const changes = []
    await velith.listen('store-changed', ({ payload }) => payload.store === store && changes.push(payload))
    await velith.call('plugin:store|set', { store, key: 'k', value: [1] })
    return changes
  }, store)
  assert.deepEqual(changes, [{ store, key: 'k', value: [1], exists: true }])
  assert.equal(readFileSync(path, 'utf8'), '{"k":[1]}')
  for (const [command, args, answer] of [
    ['get_store', {}, true],
    ['has', { key: 'k' }, true],
    ['entries', {}, [['k', [1]]]],
    ['length', {}, 1],
    ['delete', { key: 'k' }, true],
    ['get', { key: 'k' }, null],
  ])
    assert.deepEqual(await window.call(`plugin:store|${command}`, { store, ...args }), answer, command)
  assert.equal(await window.call('plugin:store|get_store', { store: 'other.json' }), null)
  assert.ok(!existsSync(`${data}/other.json`))
})

test('requests and links go only where they may', async () => {
  const fetch = (url, method = 'HEAD') => window.call('plugin:http|fetch', { method, url, headers: [] })
  assert.equal(
    await fetch('https://example.com/'),
    'url not allowed on the configured scope: https://example.com/',
  )
  assert.equal(await fetch('ftp://example.com/'), 'scheme ftp not supported')
  const request = await fetch('https://api.velith.invalid/api/health')
  assert.match(await window.call('plugin:http|fetch_send', { request }), /resolve|connect/)
  assert.equal(
    await window.call('plugin:opener|open_url', { url: 'file:///etc/passwd' }),
    'Not allowed to open url file:///etc/passwd',
  )
})
