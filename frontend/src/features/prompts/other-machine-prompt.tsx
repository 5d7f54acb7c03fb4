import { Button } from '@/ui/button'
import { listed } from '@/ui/words'

import { PromptDialog } from './prompt-dialog'
import { answer, type Prompt } from './store'

export function OtherMachinePrompt({ prompt }: { prompt: Prompt & { about: 'otherMachine' } }) {
  const { hostName, work } = prompt
  return (
    <PromptDialog
      title={
        <>
          <bdi>{hostName}</bdi> is another machine now.
        </>
      }
      description={`Go on there with ${listed(work)}?`}
      cancelLabel="Not now"
      onCancel={() => answer(prompt, false)}
      accept={
        <Button variant="primary" onClick={() => answer(prompt, true)}>
          Go on
        </Button>
      }
    />
  )
}
