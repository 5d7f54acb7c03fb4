import { RadioGroup } from 'radix-ui'

import type { Option } from './select'

/** One of a few choices, all in sight. */
export function Segments<T extends string>({
  label,
  value,
  onChange,
  options,
}: {
  label: string
  value: T
  onChange: (value: T) => void
  options: readonly Option<T>[]
}) {
  return (
    <RadioGroup.Root
      aria-label={label}
      orientation="horizontal"
      value={value}
      onValueChange={value => onChange(value as T)}
      className="grid h-8 shrink-0 auto-cols-fr grid-flow-col rounded-md border border-input bg-muted p-0.5"
    >
      {options.map(({ value, label }) => (
        <RadioGroup.Item
          key={value}
          value={value}
          className="truncate rounded-sm px-2 text-muted-foreground hover:text-foreground data-[state=checked]:bg-primary data-[state=checked]:font-medium data-[state=checked]:text-primary-foreground"
        >
          {label}
        </RadioGroup.Item>
      ))}
    </RadioGroup.Root>
  )
}
