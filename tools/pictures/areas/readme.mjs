// The middle of a working day. Its picture is docs/window.png, which README.md shows.
import {
  changeSetting,
  connect,
  enter,
  focusIsOn,
  press,
  shows,
  storeHost,
} from '../../../tests/window/person.mjs'
import { startServer } from '../../../tests/window/server.mjs'
import { inWindow, take } from '../camera.mjs'
import { fillVault } from '../sample-vault.mjs'

const server = await startServer()

const requests = String.raw`awk 'BEGIN {
  split("/ /cart /api/orders /static/app.css /products/oak-table /api/stock /checkout /products/lamp", path)
  for (i = 0; i < 40; ++i)
    printf "10:%02d:%02d  203.0.113.%-3d  \033[32m%d\033[0m  GET %s\n", 14 + i * 7 / 60, i * 7 % 60, i * 37 % 250, i % 7 == 2 ? 304 : 200, path[i * 5 % 8 + 1]
}' >access.log`

const site = `cat >shop.conf <<'END'
upstream shop {
    server 10.0.0.5:8080;
    server 10.0.0.6:8080;
    keepalive 32;
}

server {
    listen 443 ssl;
    server_name shop.example.com;

    location / {
        proxy_pass http://shop;
        proxy_set_header Host $host;
    }

    location /static/ {
        root /srv/shop;
        expires 30d;
        gzip_static on;
    }

    location /api/ {
        proxy_pass http://shop;
        proxy_read_timeout 10s;
        limit_req zone=api burst=20;
    }

    access_log /var/log/nginx/shop.log;
}
END`

const history = `git init -q shop && cd shop && git config user.name Anna && git config user.email anna@example.com
for change in 'Add the cart' 'Ship to Norway' 'Keep the cart after signing in' 'Show what is in stock' 'Round prices once' 'Send invoices by mail'; do git commit -q --allow-empty -m "$change"; done; git tag v2.4 HEAD~2`

async function open(window, name, { setUp = 'true', command, keys }) {
  await connect(window, name, keys)
  enter(setUp)
  enter(String.raw`PS1='\[\e[1;32m\]anna@${name}\[\e[0m\]:\[\e[1;34m\]\w\[\e[0m\]$ '; clear`)
  await shows(window, `anna@${name}:~`)
  enter(command)
}

await inWindow(async window => {
  await window.openVault('Anna')
  const forward = {
    kind: 'local',
    id: 'a',
    name: 'Database',
    localPort: 15432,
    targetHost: 'db',
    targetPort: 5432,
  }
  const os = { id: 'debian' }
  for (const name of ['mail-eu', 'shop-proxy', 'shop-web', 'ci-runner'])
    await storeHost(window, server, name, { os })
  const database = await storeHost(window, server, 'shop-db', { os, portForwards: [forward] })
  const userId = await window.call('km_get_user_id')
  await changeSetting(window, 'tunnelStickToSessionByUser', { [userId]: { [database]: [forward.id] } })
  await fillVault(window)

  await open(window, 'mail-eu', { command: 'uptime' })
  await open(window, 'shop-db', { command: 'uptime' })
  await window.find('button', 'Port forwarding, 1 port')
  const editor = "vim -c 'set background=dark ft=nginx number' -c 'syntax on' -c 12 shop.conf"
  await open(window, 'shop-proxy', { setUp: site, command: editor })
  await open(window, 'shop-web', {
    setUp: requests,
    command: 'tail -n 14 -f access.log',
    keys: 'ctrl+shift+d',
  })
  await open(window, 'ci-runner', {
    setUp: history,
    command: 'git log --oneline --graph',
    keys: 'ctrl+shift+e',
  })
  await shows(window, 'Add the cart')
  press('ctrl+shift+Left')
  await focusIsOn(window, 'terminal shop-proxy')
  await take(window, 'window', { themes: ['dark'] })
})

server.stop()
