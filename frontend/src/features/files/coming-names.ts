import { joinPath } from '../sftp/paths'
import { chosenRows, indexOf, type Selection } from './rows'
import type { Entry } from './side'

export type NameWish = { kind: 'file' | 'folder' } | { kind: 'rename'; entry: Entry }

/** `choice` is the browser's at the time when the field opened. */
export type Naming = NameWish & { choice: number }

interface Shown extends Selection {
  path: string
  rows: readonly Entry[]
  choice: number
}

/** Names that are on their way to their entries. */
export function comingNames() {
  const coming = new Set<{ naming: Naming; name: string; given: Promise<void> }>()

  /** Those of what is chosen. Whoever has just made an entry has chosen that alone. */
  function ofChosen({ rows, choice, ...selection }: Shown) {
    const made = [...coming].find(({ naming }) => naming.kind !== 'rename' && naming.choice === choice)
    const isChosen = ({ naming }: { naming: Naming }) =>
      naming.kind === 'rename' && chosenRows(rows, selection).some(({ path }) => path === naming.entry.path)
    return made ? [made] : [...coming].filter(isChosen)
  }

  return {
    /** `give` ends when the entry shows under its name. */
    add(naming: Naming, name: string, give: () => Promise<void>) {
      const one = { naming, name, given: give() }
      coming.add(one)
      return one.given.finally(() => coming.delete(one))
    },

    /** Settles when a name has come to which the letter may lead. None if there is no such name. */
    beginningWith: (letter: string): Promise<void> | undefined =>
      [...coming].find(({ name }) => name.toLowerCase().startsWith(letter.toLowerCase()))?.given,

    /** The same for the names of the chosen rows. */
    ofChosen: (shown: Shown) => ofChosen(shown)[0]?.given,

    /** What is chosen, already under the names that are on their way. `areGiven` tells later whether they have come. */
    ahead(shown: Shown, chosen: readonly Entry[]) {
      const names = ofChosen(shown)
      const others = chosen.filter(({ path }) =>
        names.every(({ naming }) => naming.kind === 'rename' && naming.entry.path !== path),
      )
      const named = names.map(({ naming, name }) => ({
        name,
        path: joinPath(shown.path, name),
        isDir: naming.kind === 'rename' ? naming.entry.isDir : naming.kind === 'folder',
      }))
      const areGiven = Promise.all(names.map(({ given }) => given)).then(
        () => true,
        () => false,
      )
      return { entries: [...others, ...named], areGiven }
    },

    /** An entry stays chosen under its new name, whichever listing is the first to show that. */
    follow({ selected, focused, anchor }: Selection, entries: readonly Entry[]): Selection {
      const newNames = new Map<string | undefined, string>()
      for (const { naming, name } of coming)
        if (
          naming.kind === 'rename' &&
          indexOf(entries, naming.entry.name) < 0 &&
          indexOf(entries, name) >= 0
        )
          newNames.set(naming.entry.name, name)
      return {
        selected: new Set([...selected].map(name => newNames.get(name) ?? name)),
        focused: newNames.get(focused) ?? focused,
        anchor: newNames.get(anchor) ?? anchor,
      }
    },
  }
}
