import { create } from 'zustand'

import type { HostKeyQuestion, PinQuestion, TouchRequest } from '@/bridge/commands.gen'

export type Question =
  | { about: 'hostKey'; key: HostKeyQuestion }
  | { about: 'pin'; hostName: string; pin: PinQuestion }
  | { about: 'touch'; hostName: string; touch: TouchRequest }
  | { about: 'otherMachine'; hostName: string; work: readonly string[]; goOn: () => void }

export type Prompt = Question & {
  number: number
  connectionId: string
  /** The agent for whose terminal the connection is made. */
  agentName?: string | undefined
}

/** What connections ask the person, the oldest question first. The window shows one at a time. */
export const usePrompts = create<{ prompts: Prompt[] }>(() => ({ prompts: [] }))

/** How long a prompt stays, in milliseconds. Its connection has given up by then. */
const longest = 60_000
let lastNumber = 0

const dropWhere = (isGone: (prompt: Prompt) => boolean) =>
  usePrompts.setState(({ prompts }) => ({ prompts: prompts.filter(prompt => !isGone(prompt)) }))

/** Adds a question. A connection asks one thing at a time, so an older question of it goes. */
export function ask(connectionId: string, question: Question, agentName?: string) {
  const prompt = { ...question, connectionId, agentName, number: ++lastNumber }
  usePrompts.setState(({ prompts }) => ({
    prompts: [...prompts.filter(other => other.connectionId !== connectionId), prompt],
  }))
  setTimeout(() => dropPrompt(prompt), longest)
}

/** Asks whether a host's open work goes on, though the host is another machine now. No answer means no. */
export const askToGoOn = (connectionId: string, hostName: string, work: readonly string[]) =>
  new Promise<boolean>(resolve => {
    ask(connectionId, { about: 'otherMachine', hostName, work, goOn: () => resolve(true) })
    const number = lastNumber
    const stop = usePrompts.subscribe(({ prompts }) => {
      if (prompts.some(prompt => prompt.number === number)) return
      stop()
      resolve(false)
    })
  })

/** Removes a prompt. False when it had gone already: only the first answer counts. */
export function dropPrompt({ number }: Prompt): boolean {
  const isOpen = usePrompts.getState().prompts.some(prompt => prompt.number === number)
  if (isOpen) dropWhere(prompt => prompt.number === number)
  return isOpen
}

/** Removes the questions of a connection that has gone on, has ended, or was given up. */
export const dropPromptsOf = (connectionId: string) =>
  dropWhere(prompt => prompt.connectionId === connectionId)
