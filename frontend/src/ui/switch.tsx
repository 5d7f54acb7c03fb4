import { Switch as Primitive } from 'radix-ui'

import { useField } from './field'

export function Switch({
  checked,
  onChange,
  label,
  disabled,
}: {
  checked: boolean
  onChange: (checked: boolean) => void
  /** For a switch without a field around it. */
  label?: string
  disabled?: boolean
}) {
  return (
    <Primitive.Root
      {...useField()}
      checked={checked}
      onCheckedChange={onChange}
      disabled={disabled}
      aria-label={label}
      className="h-5 w-9 shrink-0 rounded-full border border-muted-foreground bg-muted p-px transition-colors duration-(--duration-fast) disabled:opacity-50 data-[state=checked]:border-primary data-[state=checked]:bg-primary"
    >
      <Primitive.Thumb className="block size-4 rounded-full bg-muted-foreground transition-transform duration-(--duration-fast) data-[state=checked]:translate-x-4 data-[state=checked]:bg-primary-foreground" />
    </Primitive.Root>
  )
}
