// What the screens of server accounts share.
import { errorText } from '@/bridge'
import { Button } from '@/ui/button'
import { Field, TextInput } from '@/ui/field'
import { toast } from '@/ui/notices'
import { useDialogState } from '@/ui/use-dialog-state'

import type { Server } from '../server/address'

export const isCode = (code: string) => /^\d{6}$/.test(code)

/** Takes the digits of whatever is pasted. */
export function CodeField({ value, onChange }: { value: string; onChange: (value: string) => void }) {
  return (
    <Field label="Verification code">
      <TextInput
        autoFocus
        inputMode="numeric"
        value={value}
        className="font-mono tracking-widest"
        onChange={event => onChange(event.target.value.replace(/\D/g, '').slice(0, 6))}
      />
    </Field>
  )
}

export const unsentCode = (failure: unknown) => errorText(failure) || 'The code could not be sent.'

export function ResendCode({
  send,
  onError,
}: {
  send: () => Promise<unknown>
  onError: (error: string) => void
}) {
  const { saving, handleSubmit } = useDialogState({ isOpen: true })
  const resend = async () => {
    onError('')
    await send().then(
      () => toast.success('A new code was sent', { id: 'code-sent' }),
      failure => onError(unsentCode(failure)),
    )
  }
  return (
    <Button busy={saving} onClick={() => handleSubmit(resend)}>
      Send a new code
    </Button>
  )
}

/** A server of one's own has no terms of the cloud to accept. */
export function TermsNotice({ server }: { server: Server }) {
  if (server.mode !== 'cloud') return null
  return (
    <p className="text-sm text-muted-foreground">
      By creating an account you accept the terms of service of velith Cloud.
    </p>
  )
}
