import { Button } from '@/ui/button'
import { listed } from '@/ui/words'

import { PromptDialog } from './prompt-dialog'
import { dropPrompt, type Prompt } from './store'

export function OtherMachinePrompt({ prompt }: { prompt: Prompt & { about: 'otherMachine' } }) {
  const { hostName, work, goOn } = prompt
  return (
    <PromptDialog
      title={
        <>
          <bdi>{hostName}</bdi> is another machine now.
        </>
      }
      description={`Go on there with ${listed(work)}?`}
      cancelLabel="Not now"
      onCancel={() => dropPrompt(prompt)}
      accept={
        <Button
          variant="primary"
          onClick={() => {
            goOn()
            dropPrompt(prompt)
          }}
        >
          Go on
        </Button>
      }
    />
  )
}
