import type { ComponentProps } from 'react'

import { Button } from '@/ui/button'
import { classes } from '@/ui/classes'
import { controlLook, FieldGroup } from '@/ui/field'
import { Tooltip } from '@/ui/tooltip'

import { shortPath } from './words'

interface PathProps {
  path: string
  home: string | undefined
}

export const ShortPath = ({ path, home, most }: PathProps & { most: number }) => (
  <Tooltip text={<bdi className="wrap-anywhere">{path}</bdi>}>
    <bdi className="truncate select-text">{shortPath(path, home, most)}</bdi>
  </Tooltip>
)

/** A path that is picked in a window of the desktop, with the button that opens it. */
export function PathField({
  label,
  path,
  home,
  placeholder,
  ...button
}: PathProps & { label: string; placeholder: string } & ComponentProps<typeof Button>) {
  return (
    <FieldGroup label={label}>
      <div className="flex gap-2">
        <p className={classes(controlLook, 'flex h-8 items-center px-2')}>
          {path ? (
            <ShortPath path={path} home={home} most={42} />
          ) : (
            <span className="font-light text-muted-foreground">{placeholder}</span>
          )}
        </p>
        <Button {...button} />
      </div>
    </FieldGroup>
  )
}
