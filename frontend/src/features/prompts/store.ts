import { create } from 'zustand'

import type { HostKeyQuestion, PinQuestion, TouchRequest } from '@/bridge/commands.gen'

export type Question =
  | { about: 'hostKey'; key: HostKeyQuestion }
  | { about: 'pin'; hostName: string; pin: Pick<PinQuestion, 'deviceName' | 'retries'> }
  | { about: 'touch'; hostName: string; touch: TouchRequest }
  | { about: 'otherMachine'; hostName: string; work: readonly string[] }

/** What the person has entered, or whether they agree. */
export type Answer = string | boolean

export type Prompt = Question & {
  connectionId: string
  /** The agent for whose terminal the connection is made. */
  agentName: string | undefined
  number: number
  settle: (answer?: Answer) => void
}

/** What connections ask the person, the oldest question first. The window shows one at a time. */
export const usePrompts = create<{ prompts: Prompt[] }>(() => ({ prompts: [] }))

/** How long a prompt stays, in milliseconds. Its connection has given up by then. */
const longest = 60_000
let lastNumber = 0

function dropWhere(isGone: (prompt: Prompt) => boolean) {
  const { prompts } = usePrompts.getState()
  usePrompts.setState({ prompts: prompts.filter(prompt => !isGone(prompt)) })
  for (const prompt of prompts) if (isGone(prompt)) prompt.settle()
}

/**
 * Asks the person, and gives their answer, or undefined when the question went without one. A connection asks one thing
 * at a time, so an older question of it goes.
 */
export const ask = <Given extends Answer>(connectionId: string, question: Question, agentName?: string) =>
  new Promise<Given | undefined>(resolve => {
    const settle = resolve as Prompt['settle']
    const prompt = { ...question, connectionId, agentName, number: ++lastNumber, settle }
    dropPromptsOf(connectionId)
    usePrompts.setState(({ prompts }) => ({ prompts: [...prompts, prompt] }))
    setTimeout(() => dropWhere(one => one === prompt), longest)
  })

/** Only the first answer counts. */
export function answer(prompt: Prompt, given: Answer) {
  prompt.settle(given)
  dropWhere(one => one === prompt)
}

/** Removes the questions of a connection that has gone on, has ended, or was given up. */
export const dropPromptsOf = (connectionId: string) =>
  dropWhere(prompt => prompt.connectionId === connectionId)
