import { create } from 'zustand'

import { callCommand } from '@/bridge'
import type { HostKeyQuestion } from '@/bridge/commands.gen'

/** What servers' keys need a person for, the oldest first. The window shows one at a time. */
export const useHostKeyQuestions = create<{ questions: HostKeyQuestion[] }>(() => ({ questions: [] }))

const set = useHostKeyQuestions.setState
const longest = 60_000

export function askAboutKey(question: HostKeyQuestion) {
  const { connectionId } = question
  set(({ questions }) => ({
    questions: [...questions.filter(other => other.connectionId !== connectionId), question],
  }))
  // By then the connection has given up.
  setTimeout(
    () => set(({ questions }) => ({ questions: questions.filter(other => other !== question) })),
    longest,
  )
}

/** Its connection has an answer, or nobody wants it any more. */
export const dropQuestions = (connectionId: string) =>
  set(({ questions }) => ({
    questions: questions.filter(question => question.connectionId !== connectionId),
  }))

export async function answer({ connectionId, hostId }: HostKeyQuestion, accept: boolean) {
  dropQuestions(connectionId)
  await callCommand('ssh_confirm_fingerprint', { connectionId, accept, hostId })
}
