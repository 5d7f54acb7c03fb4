import { Check, Minus } from 'lucide-react'
import { Checkbox as Primitive } from 'radix-ui'
import type { ReactNode } from 'react'

export function Checkbox({
  checked,
  onChange,
  disabled,
  children,
}: {
  checked: boolean | 'indeterminate'
  onChange: (checked: boolean) => void
  disabled?: boolean
  children: ReactNode
}) {
  const Mark = checked === 'indeterminate' ? Minus : Check
  return (
    <label className="flex items-start gap-2">
      <Primitive.Root
        checked={checked}
        onCheckedChange={checked => onChange(checked === true)}
        disabled={disabled}
        className="mt-0.5 grid size-4 shrink-0 place-items-center rounded-[4px] border border-muted-foreground bg-muted disabled:opacity-50 data-[state=checked]:border-primary data-[state=checked]:bg-primary data-[state=checked]:text-primary-foreground"
      >
        <Primitive.Indicator>
          <Mark size={12} strokeWidth={3} aria-hidden />
        </Primitive.Indicator>
      </Primitive.Root>
      <span>{children}</span>
    </label>
  )
}
