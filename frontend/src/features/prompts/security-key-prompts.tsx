import { Usb } from 'lucide-react'
import { useRef, useState } from 'react'

import { Button } from '@/ui/button'
import { Field, PasswordInput } from '@/ui/field'

import { pinFault, triesLeft } from '../vault/pin'
import { AskingAgent } from './asking-agent'
import { PromptDialog } from './prompt-dialog'
import { answer, type Prompt } from './store'

export function PinPrompt({ prompt }: { prompt: Prompt & { about: 'pin' } }) {
  const { deviceName, retries } = prompt.pin
  const [pin, setPin] = useState('')
  const [fault, setFault] = useState('')
  const field = useRef<HTMLInputElement>(null)
  return (
    <PromptDialog
      title="Enter the PIN of your security key"
      description={<Purpose deviceName={deviceName} hostName={prompt.hostName} />}
      note={<AskingAgent prompt={prompt} />}
      field={field}
      onCancel={() => answer(prompt, false)}
      // A PIN that can't be right is refused here: the prompt would be gone by the time that the back end refuses it.
      onSubmit={() => (pinFault(pin) ? setFault(pinFault(pin)) : answer(prompt, pin))}
      accept={
        <Button type="submit" variant="primary" disabled={!pin}>
          Sign in
        </Button>
      }
    >
      <Field label="PIN" hint={retries !== null && triesLeft(retries)} error={pinFault(pin) && fault}>
        <PasswordInput ref={field} value={pin} onChange={event => setPin(event.target.value)} />
      </Field>
    </PromptDialog>
  )
}

/** No event tells of the touch itself: the prompt goes when its host has signed in or failed. */
export function TouchPrompt({ prompt }: { prompt: Prompt & { about: 'touch' } }) {
  const { hostName, touch } = prompt
  return (
    <PromptDialog
      title="Touch your security key"
      description={<Purpose deviceName={touch.deviceName} hostName={hostName} />}
      note={<AskingAgent prompt={prompt} />}
      onCancel={() => answer(prompt, false)}
    >
      <p className="flex gap-2">
        <Usb size={16} className="mt-0.5 shrink-0" aria-hidden />
        <bdi>{touch.message}</bdi>
      </p>
    </PromptDialog>
  )
}

const Purpose = ({ deviceName, hostName }: { deviceName: string; hostName: string }) => (
  <>
    <bdi>{deviceName}</bdi> signs you in to <bdi>{hostName}</bdi>.
  </>
)
