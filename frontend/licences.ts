import { existsSync, readdirSync, readFileSync } from 'node:fs'

import type { Plugin } from 'vite'

/** Works that share one licence text. */
export interface Licence {
  names: string[]
  text: string
}

const read = (path: string) => readFileSync(path, 'utf8')

/** The licences of everything that velith is made of, as `virtual:licences`. */
export function licences(): Plugin {
  const name = 'virtual:licences'
  return {
    name: 'licences',
    resolveId: id => (id === name ? `\0${name}` : undefined),
    load: id => (id === `\0${name}` ? `export default ${JSON.stringify(collect())}` : undefined),
  }
}

function collect(): Licence[] {
  const texts = new Map<string, string[]>()
  const add = (name: string, text: string) => texts.set(text, [...(texts.get(text) ?? []), name])

  const { packages } = JSON.parse(read('package-lock.json')) as {
    packages: Record<string, { dev?: boolean; devOptional?: boolean; optional?: boolean; license?: string }>
  }
  for (const [folder, { dev, devOptional, optional, license }] of Object.entries(packages)) {
    if (!folder || dev || devOptional || optional) continue
    add(folder.replace(/.*node_modules\//, ''), licenceIn(folder) ?? license ?? '')
  }

  const database = '../tools/node/node_modules/@commapp/sqlcipher-amalgamation'
  add('SQLCipher', licenceIn(database) ?? '')
  const runPackages = /^\[run\]$[^[]*/m.exec(read('../tools/packages'))![0]
  for (const library of runPackages.match(/\blib[\w.-]+-dev\b/g) ?? []) {
    const copyright = `/usr/share/doc/${library}/copyright`
    if (existsSync(copyright)) add(library.replace(/^lib|-dev$/g, ''), mainLicence(read(copyright)))
  }

  const { dependencies } = JSON.parse(read('package.json')) as { dependencies: object }
  return [...texts]
    .map(([text, names]) => {
      const wanted = names.filter(name => name in dependencies)
      return { text, names: wanted.length > 0 ? wanted : names }
    })
    .sort((a, b) => a.names[0]!.localeCompare(b.names[0]!))
}

function licenceIn(folder: string): string | undefined {
  const file = readdirSync(folder).find(name => /^licen[sc]e/i.test(name))
  return file && read(`${folder}/${file}`).trim()
}

/** Of the many that Debian lists for a package, the one that holds for the work as a whole. */
function mainLicence(copyright: string): string {
  const paragraphs = copyright.split(/\n\s*\n(?=\S)/)
  const main = paragraphs.find(paragraph => /^Files:\s*\*\s*$/m.test(paragraph)) ?? copyright
  const name = /^License:\s*(.*)$/m.exec(main)?.[1]
  const terms = paragraphs.find(paragraph => paragraph.startsWith(`License: ${name}\n`))
  return [main.replace(/^Files:.*\n/, ''), terms].filter(Boolean).join('\n\n').trim()
}
