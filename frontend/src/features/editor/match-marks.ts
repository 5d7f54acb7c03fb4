import { StateEffect, StateField } from '@codemirror/state'
import { Decoration, EditorView } from '@codemirror/view'

import { isSame, type Place } from './steps'

const plain = Decoration.mark({ class: 'cm-searchMatch' })
const selected = Decoration.mark({ class: 'cm-searchMatch cm-searchMatch-selected' })

export const setMarks = StateEffect.define<readonly Place[]>()

/** The matches in what is seen of the text, which the editor marks. Until they are found anew, they go along with changes. */
export const matchMarks = StateField.define<readonly Place[]>({
  create: () => [],
  update(places, { changes, effects }) {
    for (const effect of effects) if (effect.is(setMarks)) return effect.value
    if (changes.empty) return places
    return places
      .map(({ from, to }) => ({ from: changes.mapPos(from, 1), to: changes.mapPos(to, -1) }))
      .filter(({ from, to }) => from < to)
  },
  provide: field =>
    EditorView.decorations.compute([field, 'selection'], state =>
      Decoration.set(
        state.field(field).map(place => {
          const mark = isSame(place, state.selection.main) ? selected : plain
          return mark.range(place.from, place.to)
        }),
      ),
    ),
})
