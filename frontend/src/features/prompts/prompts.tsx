import { HostKeyPrompt } from './host-key-prompt'
import { OtherMachinePrompt } from './other-machine-prompt'
import { PinPrompt, TouchPrompt } from './security-key-prompts'
import { usePrompts } from './store'

/** The oldest question of the connections that this window has started. */
export function Prompts() {
  const prompt = usePrompts(({ prompts }) => prompts[0])
  switch (prompt?.about) {
    case 'hostKey':
      return <HostKeyPrompt key={prompt.number} prompt={prompt} />
    case 'pin':
      return <PinPrompt key={prompt.number} prompt={prompt} />
    case 'otherMachine':
      return <OtherMachinePrompt key={prompt.number} prompt={prompt} />
    case 'touch':
      return <TouchPrompt key={prompt.number} prompt={prompt} />
  }
}
