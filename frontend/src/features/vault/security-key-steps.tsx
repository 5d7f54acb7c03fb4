// What the dialog for a new key shows when the key is made on a security key.
import { CircleAlert, Pointer, Usb } from 'lucide-react'
import { useEffect, useRef, type ReactNode } from 'react'

import { callCommand } from '@/bridge'
import { Checkbox } from '@/ui/checkbox'
import { EmptyState, Loading } from '@/ui/empty-state'
import { ErrorLine } from '@/ui/error-line'
import { Field, PasswordInput } from '@/ui/field'
import { reportFailure, toast } from '@/ui/notices'
import { Select } from '@/ui/select'

import { allTries, triesLeft } from './pin'
import { PublicKey } from './public-key'
import type { NewSecurityKey } from './use-new-security-key'

const keyTypes = [
  { value: 'sk-ed25519', label: 'Ed25519' },
  { value: 'sk-ecdsa', label: 'ECDSA' },
] as const

/** Keeps the dialog's size from one step to the next. */
const Stage = ({ children }: { children: ReactNode }) => (
  <div role="status" className="flex min-h-40 shrink-0">
    {children}
  </div>
)

export default function SecurityKeyStep({ form }: { form: NewSecurityKey }) {
  const { step } = form
  switch (step.name) {
    case 'form':
      return <Fields form={form} />
    case 'touch':
      return (
        <Stage>
          <EmptyState
            icon={Pointer}
            title="Touch your security key"
            text="If you don't, the key gives up by itself."
          />
        </Stage>
      )
    case 'storing':
      return (
        <Stage>
          <Loading text="Storing the key" />
        </Stage>
      )
    case 'not stored':
      return (
        <Stage>
          <EmptyState
            icon={CircleAlert}
            title="The key was made, but not stored"
            text="It can't be used unless it is stored, and this is the only copy."
          />
        </Stage>
      )
    case 'done':
      return (
        <PublicKey
          autoFocus
          text={step.key.publicKey}
          onCopy={() => void copy(step.key.publicKey).catch(reportFailure('Could not copy to the clipboard'))}
        />
      )
  }
}

function Fields({ form: { attached, draft, change, step } }: { form: NewSecurityKey }) {
  if (!attached)
    return (
      <Stage>
        <Loading text="Looking for security keys" />
      </Stage>
    )
  const { devices, device, pinStatus, failure } = attached
  if (!device)
    return (
      <Stage>
        <EmptyState
          icon={Usb}
          title="Plug in your security key"
          text={failure ?? 'velith goes on as soon as it is there.'}
        />
      </Stage>
    )
  /** Two keys of one make have one name, and a PIN on the wrong one costs it a try. */
  const isTwin = ({ name }: { name: string }) => devices.filter(other => other.name === name).length > 1
  const retries = pinStatus?.retriesRemaining ?? allTries
  const pinError = step.name === 'form' ? step.pinError : undefined
  return (
    <>
      <div className="grid auto-cols-fr grid-flow-col gap-3">
        {devices.length > 1 && (
          <Field label="Device" hint={isTwin(device) && 'Unplug the others to be sure which one this is.'}>
            <Select
              value={device.path}
              onChange={devicePath => change({ devicePath })}
              options={devices.map(({ path, name }) => ({
                value: path,
                label: !name || isTwin({ name }) ? `${name} (${path})` : name,
              }))}
            />
          </Field>
        )}
        <Field label="Type">
          <Select value={draft.keyType} onChange={keyType => change({ keyType })} options={keyTypes} />
        </Field>
      </div>
      <div className="flex flex-col gap-2">
        <Checkbox
          checked={draft.verifyRequired && device.pinSet}
          disabled={!device.pinSet}
          onChange={verifyRequired => change({ verifyRequired })}
        >
          Ask for the PIN at every sign-in
          {pinStatus && !pinStatus.pinSet && (
            <span className="text-muted-foreground"> (this key has no PIN)</span>
          )}
        </Checkbox>
        <Checkbox
          checked={draft.resident && device.supportsResidentKeys}
          disabled={!device.supportsResidentKeys}
          onChange={resident => change({ resident })}
        >
          Can be found on the key
        </Checkbox>
      </div>
      {pinStatus?.pinSet && (
        <PinField
          value={draft.pin}
          onChange={pin => change({ pin })}
          hint={triesLeft(retries)}
          error={pinError}
        />
      )}
      <ErrorLine>{failure}</ErrorLine>
    </>
  )
}

function PinField({
  value,
  onChange,
  hint,
  error,
}: {
  value: string
  onChange: (pin: string) => void
  hint: ReactNode
  error: string | undefined
}) {
  const field = useRef<HTMLInputElement>(null)
  useEffect(() => {
    if (error) field.current?.focus()
  }, [error])
  return (
    <Field label="PIN" hint={hint} error={error}>
      <PasswordInput ref={field} value={value} onChange={event => onChange(event.target.value)} />
    </Field>
  )
}

async function copy(text: string) {
  await callCommand('plugin:clipboard-manager|write_text', { text })
  toast.success('Public key copied')
}
