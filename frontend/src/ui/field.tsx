import { Eye, EyeOff } from 'lucide-react'
import { createContext, useContext, useId, useState, type ComponentProps, type ReactNode } from 'react'

import { IconButton } from './button'
import { classes } from './classes'
import { hasEditMenu } from './edit-menu'
import { ErrorLine } from './error-line'
import { reportFailure } from './notices'
import { secretField } from './secrets'

const FieldContext = createContext<{ id: string; describedBy: string | undefined; invalid: boolean } | null>(
  null,
)

/** What a control needs to belong to the field around it. */
export function useField() {
  const field = useContext(FieldContext)
  return field
    ? { id: field.id, 'aria-describedby': field.describedBy, 'aria-invalid': field.invalid || undefined }
    : {}
}

interface FieldProps {
  label: string
  hint?: ReactNode
  error?: string | undefined
  /** The id of the line that shows the error, for a field too narrow to show it below. Only set while there is one. */
  faultId?: string
  className?: string
  children: ReactNode
}

/** A control with its label above and, below it, what is wrong or a hint. */
export function Field({ label, className, ...parts }: FieldProps) {
  const { id, note, control } = useParts(parts)
  return (
    <div className={classes('flex min-w-0 flex-col gap-1', className)}>
      <label htmlFor={id} className="text-sm font-medium">
        {label}
      </label>
      {control}
      {note}
    </div>
  )
}

/** A field in one line, for lists of choices: the control stands at the right. */
export function FieldRow({ label, className, ...parts }: FieldProps) {
  const { id, note, control } = useParts(parts)
  return (
    <div className={classes('flex min-h-8 items-center justify-between gap-6', className)}>
      <div className="min-w-0">
        <label htmlFor={id} className="font-medium">
          {label}
        </label>
        {note}
      </div>
      <div className="flex w-60 shrink-0 justify-end">{control}</div>
    </div>
  )
}

/** Several controls under one label. */
export function FieldGroup({ label, children }: { label: string; children: ReactNode }) {
  return (
    <div role="group" aria-label={label} className="flex flex-col gap-1">
      <span className="text-sm font-medium">{label}</span>
      {children}
    </div>
  )
}

function useParts({ hint, error, faultId, children }: Omit<FieldProps, 'label'>) {
  const id = useId()
  const noteId = `${id}-note`
  const note = error ? (
    <ErrorLine id={noteId}>{error}</ErrorLine>
  ) : (
    hint && (
      <p id={noteId} className="text-sm text-muted-foreground">
        {hint}
      </p>
    )
  )
  const field = {
    id,
    describedBy: faultId || (note ? noteId : undefined),
    invalid: Boolean(error || faultId),
  }
  return { id, note, control: <FieldContext value={field}>{children}</FieldContext> }
}

export const controlLook =
  'w-full min-w-0 rounded-md border border-input bg-muted placeholder:font-light placeholder:text-muted-foreground aria-invalid:border-destructive disabled:opacity-50'

export function TextInput({ className, onBlur, ...rest }: ComponentProps<'input'>) {
  return (
    <input
      autoComplete="off"
      autoCorrect="off"
      autoCapitalize="off"
      spellCheck={false}
      {...useField()}
      {...rest}
      onBlur={event => hasEditMenu(event.target) || onBlur?.(event)}
      className={classes(controlLook, 'h-8 px-2', className)}
    />
  )
}

export function EmailField({
  value,
  onChange,
  autoFocus,
  ...note
}: {
  value: string
  onChange: (email: string) => void
  autoFocus?: boolean
} & Pick<FieldProps, 'hint' | 'error'>) {
  return (
    <Field label="Email" {...note}>
      <TextInput
        value={value}
        inputMode="email"
        autoFocus={autoFocus}
        onChange={event => onChange(event.target.value)}
      />
    </Field>
  )
}

/** Shows its text only while its eye button is switched on. `reveal` fetches a text that isn't there yet. */
export function PasswordInput({
  reveal,
  className,
  ...rest
}: Omit<ComponentProps<'input'>, 'type'> & { reveal?: () => void | Promise<void> }) {
  const [isShown, setShown] = useState(false)
  return (
    <div className={classes('relative', className)}>
      <TextInput {...secretField} {...rest} type={isShown ? 'text' : 'password'} className="pr-9" />
      <IconButton
        label={isShown ? 'Hide' : 'Show'}
        icon={isShown ? EyeOff : Eye}
        disabled={rest.disabled}
        className="absolute top-0 right-0"
        onClick={async () => {
          try {
            if (!isShown) await reveal?.()
            setShown(!isShown)
          } catch (failure) {
            reportFailure('Could not read the password')(failure)
          }
        }}
      />
    </div>
  )
}

export function TextArea({ className, ...rest }: ComponentProps<'textarea'>) {
  return (
    <textarea
      spellCheck={false}
      rows={3}
      {...useField()}
      {...rest}
      className={classes(controlLook, 'resize-none px-2 py-1.5', className)}
    />
  )
}
