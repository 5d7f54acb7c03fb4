import type { Text } from '@codemirror/state'
import type { ViewUpdate } from '@codemirror/view'

import type { Pattern, Query } from './pattern'
import type { Message, Reply } from './search-worker'
import { steps } from './steps'

type Steps = typeof steps
export type Step = keyof Steps
export type Arguments<S extends Step> = Parameters<Steps[S]> extends [unknown, ...infer Rest] ? Rest : never
export type Answer<S extends Step> = ReturnType<Steps[S]>

/** How long a search may go without a sign of life, in ms. One through the largest file takes some ten. */
const patience = 500

/** The time for a plain word grows with the text alone. A very long one can be as slow as an expression. */
const isQuick = ({ regexp, search }: Query) => !regexp && search.length <= 100

/** Searches the text of an editor, in a thread of its own if that can take long. */
export class SearchedText {
  private worker: Worker | undefined
  /** The text that the worker has. */
  private known: Text | undefined

  /** Gives nothing when that takes too long. There can be one question at a time. */
  async ask<S extends Step>(
    pattern: Pattern,
    text: Text,
    step: S,
    args: Arguments<S>,
  ): Promise<Answer<S> | undefined> {
    if (isQuick(pattern.query)) {
      const matches = (from?: number, to?: number) => pattern.matches(text, from, to)
      return (steps[step] as (...args: unknown[]) => Answer<S>)({ text, matches }, ...args)
    }
    this.worker ??= new Worker(new URL('./search-worker.ts', import.meta.url), { type: 'module' })
    const { worker } = this
    return new Promise(resolve => {
      let timer = 0
      const giveUp = () => {
        clearTimeout(timer) // or it would end the thread of a later question
        this.end()
        resolve(undefined)
      }
      // The engine refuses some expressions only when it runs them. A thread that was given up can still be heard, while
      // the next one works on a later question.
      worker.onerror = ({ message }) => {
        if (worker !== this.worker) return
        console.warn('[Editor] The search failed:', message)
        giveUp()
      }
      worker.onmessage = ({ data }: MessageEvent<Reply>) => {
        if (worker !== this.worker) return
        clearTimeout(timer)
        if ('answer' in data) resolve(data.answer as Answer<S>)
        // After a pause of the page itself, an answer that has come in time may be heard only after the first timer.
        else timer = window.setTimeout(() => (timer = window.setTimeout(giveUp, 20)), patience)
      }
      if (this.known !== text) this.tell({ content: text.toString() }, text)
      this.tell({ query: pattern.query, step, args }, text)
    })
  }

  /** Tells the worker what was typed, which is less than the whole text. */
  follow({ startState, changes, state }: ViewUpdate) {
    if (this.known === startState.doc) this.tell({ changes: changes.toJSON() }, state.doc)
  }

  end() {
    this.worker?.terminate()
    this.worker = undefined
    this.known = undefined
  }

  private tell(message: Message, text: Text) {
    this.worker!.postMessage(message)
    this.known = text
  }
}
