import { Check, Minus } from 'lucide-react'
import { Checkbox as Primitive } from 'radix-ui'
import type { ReactNode } from 'react'

import { classes } from './classes'

const boxLook =
  'grid size-4 shrink-0 place-items-center rounded-[4px] border border-muted-foreground bg-muted data-disabled:opacity-50 data-[state=checked]:border-primary data-[state=checked]:bg-primary data-[state=checked]:text-primary-foreground'

/** Only the look of a checkbox, for rows whose list takes the keys. */
export const CheckMark = ({ checked, disabled }: { checked: boolean; disabled: boolean }) => (
  <span
    data-state={checked ? 'checked' : 'unchecked'}
    data-disabled={disabled || undefined}
    className={boxLook}
  >
    {checked && <Check size={12} strokeWidth={3} aria-hidden />}
  </span>
)

/** Enter in a checkbox sends the form, as it does in the form's other fields. */
const sendForm = ({ form }: HTMLButtonElement) =>
  form?.querySelector<HTMLButtonElement>('button[type=submit]')?.click()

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
        onKeyDown={event => event.key === 'Enter' && sendForm(event.currentTarget)}
        className={classes('mt-0.5', boxLook)}
      >
        <Primitive.Indicator>
          <Mark size={12} strokeWidth={3} aria-hidden />
        </Primitive.Indicator>
      </Primitive.Root>
      <span>{children}</span>
    </label>
  )
}
