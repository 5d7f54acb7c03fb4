import { until } from '../../../tests/window/driver.mjs'
import { startLine } from '../../../tests/window/line.mjs'
import {
  changeSetting,
  connect,
  enter,
  focusIsOn,
  hasPrompt,
  pick,
  pointer,
  press,
  shows,
  storeHost,
  write,
} from '../../../tests/window/person.mjs'
import { startServer } from '../../../tests/window/server.mjs'
import { inWindow, large, small, take } from '../camera.mjs'
import { fillVault } from '../sample-vault.mjs'

const [server, impostor] = [await startServer(), await startServer()]
const [fragile, silent, fresh] = [await startLine(server), await startLine(server), await startLine(server)]
silent.hold()

const dark = { themes: ['dark'] }
const colours = String.raw`for i in 3{0..7} 9{0..7}; do printf '\e[%sm%-4s\e[7m    \e[0m ' $i $i; [ $i = 37 ] && echo; done; echo`

async function open(window, name, command, keys) {
  await connect(window, name, keys)
  enter(String.raw`PS1='\[\e[1;32m\]anna@${name}\[\e[0m\]:\[\e[1;34m\]\w\[\e[0m\]$ '; clear; ${command}`)
  await shows(window, `anna@${name}:~$`)
}

async function fourPanes(window) {
  await open(window, 'app-1', 'ls --color -l /')
  await open(window, 'app-2', 'cat /etc/os-release', 'ctrl+shift+d')
  await open(window, 'queue', colours, 'ctrl+shift+e')
  press('ctrl+shift+Left')
  await hasPrompt(window, 'app-1')
  await open(window, 'cache', 'df -h /', 'ctrl+shift+e')
}

await inWindow(async window => {
  await window.openVault()
  const forward = (id, name, localPort, targetHost, targetPort) => ({
    kind: 'local',
    id,
    name,
    localPort,
    targetHost,
    targetPort,
  })
  const jumpHostIds = [
    await storeHost(window, server, 'entry'),
    await storeHost(window, server, 'inner-gate'),
  ]
  await storeHost(window, silent, 'worker-a', { jumpHostIds })
  for (const name of ['app-1', 'app-2', 'queue', 'cache']) await storeHost(window, server, name)
  await storeHost(window, fragile, 'far-away')
  await storeHost(window, { ...server, port: 1 }, 'switched-off')
  await storeHost(window, fresh, 'reports', { authType: 'none', sshKeyId: undefined })
  const portForwards = [
    forward('a', 'Database', 15432, 'db', 5432),
    forward('b', 'Dashboard', 18080, 'localhost', 3000),
    forward('c', undefined, server.port, '10.0.0.9', 443),
  ]
  const tunnelHost = await storeHost(window, server, 'office', { portForwards })
  const userId = await window.call('km_get_user_id')
  await changeSetting(window, 'tunnelStickToSessionByUser', { [userId]: { [tunnelHost]: ['a', 'b', 'c'] } })
  await changeSetting(window, 'hostSessionLogs', { [userId]: { [tunnelHost]: 'on' } })
  await fillVault(window)

  press('ctrl+shift+t')
  await focusIsOn(window, 'Find a host')
  await take(window, 'new-tab', dark)
  press('ctrl+shift+w')

  await pick(window, 'worker-a')
  await window.sees('inner-gate\nsigned in')
  await take(window, 'connecting')
  press('ctrl+shift+w')

  await pick(window, 'switched-off')
  await window.sees('Try again')
  await take(window, 'failed', dark)

  const signIn = async password => {
    await focusIsOn(window, 'Password')
    enter(password)
  }
  await pick(window, 'reports')
  await signIn('wrong')
  await focusIsOn(window, 'Cancel')
  await take(window, 'key-first-use')
  await window.click('button', 'Trust and connect')
  await window.sees('The host refused this sign-in.')
  await take(window, 'sign-in', { ...dark, sizes: [large, small] })
  await window.click('checkbox', 'Remember for this host')
  await window.type('Password', 'secret')
  press('Return')
  await hasPrompt(window, 'reports')
  press('ctrl+shift+w')
  fresh.target = impostor
  await pick(window, 'reports')
  await focusIsOn(window, 'Cancel')
  await take(window, 'key-changed', { sizes: [large, small] })
  press('Escape')
  await window.sees('Try again')

  await open(window, 'far-away', `ls --color -l /; ${colours}`)
  await take(window, 'colours')
  press('ctrl+shift+f')
  await focusIsOn(window, 'Find')
  write('lib')
  await window.sees(' of ')
  await take(window, 'find')
  press('Escape')
  fragile.cut()
  await window.sees('Reconnect')
  await take(window, 'lost')

  await open(window, 'office', 'uptime')
  await window.click('button', 'Port forwarding, 2 ports, with errors')
  await take(window, 'port-forwards', { sizes: [large, small] })
  press('Escape')
  await until(() => window.run(() => !document.querySelector('[data-sonner-toast]')))

  await fourPanes(window)
  await take(window, 'four-panes', { sizes: [large, small] })
  press('ctrl+shift+b')
  await window.sees('Stop')
  await take(window, 'broadcast')
  press('ctrl+shift+b')

  await pointer.moveTo(window, '[role=tab][aria-label^=office]')
  pointer.down()
  await pointer.moveTo(window, 'section[aria-label=queue]', [0.8, 0.5])
  await take(window, 'docking', dark)
  press('Escape')
  pointer.up()
  await pointer.moveTo(window, 'section[aria-label=queue]')
  pointer.click(3)
  await window.find('menuitem', 'Make this pane a tab')
  await take(window, 'menu', dark)
  press('Escape')

  for (let i = 0; i < 14; ++i) press('ctrl+shift+t')
  await take(window, 'many-tabs', { ...dark, sizes: [large, small] })
  await window.call('tunnel_stop_host', { hostEntryId: tunnelHost })
})

await inWindow(
  async window => {
    await window.sees('Production')
    await fourPanes(window)
    await take(window, 'four-panes', dark)
  },
  { scale: 2 },
)

server.stop()
impostor.stop()
