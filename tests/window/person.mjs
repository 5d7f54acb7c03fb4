// What a person does with terminals, by real keys and a real pointer.
import { xdotool } from './device.mjs'
import { until } from './driver.mjs'

export const press = (...keys) => xdotool('key', ...keys)
export const write = (text, delay = 2) => xdotool('type', '--delay', delay, '--', text)
export const enter = line => {
  write(line)
  press('Return')
}

/** The name of what has the keyboard, as a screen reader would say it. */
export const focusOf = window =>
  window.run(() => {
    const element = document.activeElement
    const pane = element.closest('.xterm') && element.closest('section')
    if (pane) return `terminal ${pane.ariaLabel}`
    return element === document.body
      ? ''
      : (element.ariaLabel ?? (element.labels?.[0] ?? element).textContent)
  })

export const focusIsOn = (window, name) =>
  until(
    () => focusOf(window),
    focus => focus === name,
  )

/** From the pointer's next move on, the page can answer nothing for a while. */
export const makeBusy = window =>
  window.run(() => {
    const isBusy = new Promise(done => addEventListener('mousemove', done, { once: true }))
    void isBusy.then(() => {
      for (const end = performance.now() + 1500; performance.now() < end;);
    })
  })

/** What has the keyboard is such an element, or lies in one. */
export const focusIsIn = (window, selector) =>
  until(() => window.run(selector => document.activeElement.closest(selector) !== null, selector))

/** Presses a key that moves the keyboard elsewhere, and waits until it has. */
export async function step(window, key) {
  await window.run(() => void (globalThis.left = document.activeElement))
  press(key)
  await until(() => window.run(() => document.activeElement !== left))
}

/** Presses a key, and waits until the page has had it. */
export async function pressWhole(window, key) {
  await window.run(() => {
    globalThis.isKeyUp = false
    addEventListener('keyup', () => (globalThis.isKeyUp = true), { once: true, capture: true })
  })
  press(key)
  await until(() => window.run(() => isKeyUp))
}

/** Presses Tab until the keyboard has reached what has that name. */
export const tabUntil = (window, name) =>
  until(async () => (await focusOf(window)) === name || pressWhole(window, 'Tab'))

/** The text of each terminal that shows. */
export const screensOf = window =>
  window.run(() =>
    [...document.querySelectorAll('.xterm-rows')].map(rows => rows.innerText.replaceAll('\u00a0', ' ')),
  )

export const shows = (window, text) =>
  until(
    () => screensOf(window),
    screens => screens.some(screen => screen.includes(text)),
  )

/** The terminal of that title has the keyboard, and its shell waits. */
export async function hasPrompt(window, title) {
  await focusIsOn(window, `terminal ${title}`)
  await until(() =>
    window.run(() =>
      /[$#]\s*$/.test(document.activeElement.closest('.xterm').querySelector('.xterm-rows').innerText),
    ),
  )
}

/** Looks for a host in the new tab or pane that these keys open. Enter does nothing before the hosts are read. */
export async function findHost(window, name, keys = 'ctrl+shift+t') {
  press(keys)
  await focusIsOn(window, 'Find a host')
  write(name)
  await until(() =>
    window.run(name => {
      const field = document.activeElement
      return field.value === name && field.parentElement.nextElementSibling !== null
    }, name),
  )
}

/** Opens the terminal of the host that it finds. */
export async function pick(window, name, keys) {
  await findHost(window, name, keys)
  press('Return')
}

/** Stores a host that leads to the server and signs in with its key, which asks no question; gives its id. */
export async function storeHost(window, server, name, more = {}) {
  const key = await window.call('ssh_import_key', { content: server.userKey })
  const sshKeyId = await window.storeRecord('cache_encrypted_keys', {
    type: 'ssh-key',
    label: `Key of ${name}`,
    keyType: key.key_type,
    privateKey: key.private_key,
    publicKey: key.public_key,
    fingerprint: key.fingerprint,
  })
  const login = { username: 'anna', authType: 'publicKey', sshKeyId }
  const host = { name, host: '127.0.0.1', port: server.port, ...login, ...more }
  return window.storeRecord('cache_encrypted_host', host)
}

/** As a change that comes from another device or a teammate while the page shows. */
export async function changeElsewhere(window, hostId, changes) {
  const change = async (hostId, updatesJson) => {
    const personalWorkspaceId = await velith.call('km_get_user_id')
    const { encryptedCek, cekNonce, encryptedPayload, payloadNonce, payloadAad } = await velith.call(
      'host_update_and_encrypt',
      { hostId, updatesJson, personalWorkspaceId },
    )
    await velith.call('cache_execute_sql', {
      sql: 'UPDATE cache_encrypted_host SET encryptedCek = ?2, cekNonce = ?3, encryptedPayload = ?4, payloadNonce = ?5, payloadAad = ?6 WHERE id = ?1',
      params: [hostId, encryptedCek, cekNonce, encryptedPayload, payloadNonce, payloadAad],
      method: 'run',
    })
    const payload = { type: 'host', ids: [hostId], label: 'another', isFromElsewhere: true }
    await velith.call('plugin:event|emit', { event: 'records-changed', payload })
  }
  await window.run(change, hostId, JSON.stringify(changes))
}

/** Opens the host's terminal in a new tab, or in the pane that these keys make. */
export async function connect(window, name, keys) {
  await pick(window, name, keys)
  await hasPrompt(window, name)
}

/** Stores these hosts of the server and opens their terminals, whose shells then know their names as $name. */
export async function openShells(window, server, ...names) {
  for (const name of names) await storeHost(window, server, name)
  await window.reload()
  await window.sees('anna@127.0.0.1')
  for (const name of names) {
    await connect(window, name)
    enter(`name=${name}`)
  }
}

/** The strip as it is read out; the active tab has a star. */
export const stripOf = window =>
  window.run(() =>
    [...document.querySelectorAll('[data-tab-strip] [role=tab]')].map(
      tab => tab.ariaLabel.replace(', connected', '') + (tab.ariaSelected === 'true' ? '*' : ''),
    ),
  )

export const stripIs = (window, ...tabs) =>
  until(
    () => stripOf(window),
    strip => strip.join('|') === tabs.join('|'),
  )

/** The record of the tab or pane with that title. */
export const tabCalled = async (window, title) =>
  Object.values((await window.call('session_get_state')).tabs).find(tab => tab.title === title)

export const changeSetting = (window, key, value) =>
  window.call('plugin:store|set', { store: 'settings.local.json', key, value })

export const settingOf = (window, key) =>
  window.call('plugin:store|get', { store: 'settings.local.json', key })

export async function openSettings(window, section) {
  press('ctrl+comma')
  await window.click('tab', section)
}

/** Notices stay, as while nobody looks at the page, so that somebody slow can press on them. */
export const holdNotices = (window, isHeld = true) =>
  window.run(isHeld => {
    Object.defineProperty(document, 'hidden', { value: isHeld, configurable: true })
    document.dispatchEvent(new Event('visibilitychange'))
  }, isHeld)

/** Presses a notice's button from within the page: the driver can be slower than the notice, which goes by itself. */
export const pressNotice = (window, name) =>
  until(() =>
    window.run(name => {
      const buttons = [...document.querySelectorAll('section[aria-label^=Notifications] button')]
      const button = buttons.find(({ textContent }) => textContent === name)
      button?.click()
      return button !== undefined
    }, name),
  )

export const pointer = {
  /** Moves to a place in an element, given in parts of its width and height. */
  async moveTo(window, selector, [across, down] = [0.5, 0.5]) {
    const box = await window.boxOf(selector)
    const place = [box.x + box.width * across, box.y + box.height * down]
    xdotool('getactivewindow', 'mousemove', '--window', '%1', ...place.map(Math.round))
  },
  down: () => xdotool('mousedown', 1),
  up: () => xdotool('mouseup', 1),
  clickWith: key => xdotool('keydown', key, 'click', 1, 'keyup', key),
  click: (button = 1, times = 1) => xdotool('click', '--repeat', times, '--delay', 30, button),
}
