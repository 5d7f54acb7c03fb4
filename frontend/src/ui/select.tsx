import { Check, ChevronsUpDown } from 'lucide-react'
import { Select as Primitive } from 'radix-ui'
import type { ReactNode } from 'react'

import { classes } from './classes'
import { controlLook, useField } from './field'
import { ignoresRestingPointer } from './resting-pointer'
import { itemLook, surfaceLook } from './surface'

export interface Option<T extends string> {
  value: T
  label: ReactNode
  disabled?: boolean
}

export function Select<T extends string>({
  value,
  onChange,
  options,
  label,
  placeholder,
  disabled,
  className,
}: {
  value: T
  onChange: (value: T) => void
  options: readonly Option<T>[]
  /** For a select without a field around it. */
  label?: string
  placeholder?: string
  disabled?: boolean
  className?: string
}) {
  return (
    <Primitive.Root value={value} onValueChange={value => onChange(value as T)} disabled={disabled}>
      <Primitive.Trigger
        {...useField()}
        aria-label={label}
        className={classes(controlLook, 'flex h-8 items-center gap-2 px-2 text-left', className)}
      >
        <span className="grow truncate">
          <Primitive.Value placeholder={placeholder} />
        </span>
        <ChevronsUpDown size={14} className="shrink-0 text-muted-foreground" aria-hidden />
      </Primitive.Trigger>
      <Primitive.Portal>
        <Primitive.Content
          position="popper"
          sideOffset={4}
          collisionPadding={8}
          className={classes(
            surfaceLook,
            'max-h-(--radix-select-content-available-height) min-w-(--radix-select-trigger-width)',
          )}
        >
          <Primitive.Viewport className="p-1">
            {options.map(({ value, label, disabled = false }) => (
              <Primitive.Item
                key={value}
                {...ignoresRestingPointer}
                value={value}
                disabled={disabled}
                className={classes(itemLook, 'pr-8')}
              >
                <Primitive.ItemText>{label}</Primitive.ItemText>
                <Primitive.ItemIndicator className="absolute right-2">
                  <Check size={14} aria-hidden />
                </Primitive.ItemIndicator>
              </Primitive.Item>
            ))}
          </Primitive.Viewport>
        </Primitive.Content>
      </Primitive.Portal>
    </Primitive.Root>
  )
}
