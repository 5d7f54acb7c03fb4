import type { Prompt } from './store'

/** Says that a question comes from an agent's terminal: the person hasn't connected to anything. */
export const AskingAgent = ({ prompt: { agentName } }: { prompt: Prompt }) =>
  agentName && (
    <span>
      For the AI agent <bdi className="font-medium text-foreground">{agentName}</bdi>
    </span>
  )
