import { WebLinksAddon } from '@xterm/addon-web-links'
import { Terminal, type ILinkProvider } from '@xterm/xterm'
import { expect, test } from 'vitest'

import { address, tooltipOf } from './links'

/** The addresses that a click in the first line of a terminal can open. */
async function linksIn(text: string) {
  const term = new Terminal({ cols: 200 })
  let provider: ILinkProvider
  term.registerLinkProvider = given => ((provider = given), { dispose() {} })
  term.loadAddon(new WebLinksAddon(() => {}, { urlRegex: address }))
  await new Promise<void>(done => term.write(text, done))
  return new Promise(done => provider.provideLinks(1, links => done(links?.map(({ text }) => text))))
}

const page = 'https://example.com/a'

test.each([
  [`see ${page}`, page],
  [`(see ${page})`, page],
  [`(see ${page}).`, page],
  [`<${page}>`, page],
  [`"${page}", '${page}'`, page, page],
  [`[${page}]: next`, page],
  ['[https://example.com],[https://example.org]', 'https://example.com', 'https://example.org'],
  [`[the page](${page}), [${page}](${page})`, page, page, page],
  [`**${page}** and \`${page}\``, page, page],
  [`| ${page}|${page} |`, page, page],
  [`Look at ${page}. Or ${page}, or ${page}; or ${page}: is it ${page}?`, page, page, page, page, page],
  [`${page}_(b)`, `${page}_(b)`],
  [`(${page}_(b))`, `${page}_(b)`],
  [`[b](${page}_(b)_c), d`, `${page}_(b)_c`],
  [`${page}?b[c]=d&e={f}#!g.h*i,j`, `${page}?b[c]=d&e={f}#!g.h*i,j`],
  [`${page}(b`, page],
  ['http://[::1]:8080/.', 'http://[::1]:8080/'],
  ['HTTPS://EXAMPLE.COM/', 'HTTPS://EXAMPLE.COM/'],
  ['https:// http://. (https://)'],
])('%s', async (text, ...links) => {
  expect(await linksIn(text)).toEqual(links)
})

test.each([
  ['https://example.com/ä?b', 'https://example.com/ä?b'],
  [`https://bank.com%2f${'a'.repeat(400)}@example.org/`, 'https://example.org/'],
  ['https://bаnk.com:81/', 'https://xn--bnk-6cd.com:81/'], // its "а" is Cyrillic
  ['https://example.com\\@bank.com', 'https://example.com\\@bank.com'],
])('the tooltip of %s shows where it leads', (url, shown) =>
  expect(tooltipOf(url)).toBe(`Ctrl+click opens ${shown}`),
)
