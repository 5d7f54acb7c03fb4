import { Copy } from 'lucide-react'

import { Button } from '@/ui/button'
import { classes } from '@/ui/classes'
import { FieldGroup } from '@/ui/field'

/** The line that a server needs to take this key. */
export const PublicKey = ({
  text,
  autoFocus = false,
  className,
  onCopy,
}: {
  text: string | undefined
  autoFocus?: boolean
  className?: string
  onCopy: () => void
}) => (
  <FieldGroup label="Public key">
    <div className="flex items-start gap-2">
      <code
        className={classes(
          'grow rounded-md border border-input bg-muted px-2 py-1.5 text-xs break-all select-text',
          className,
        )}
      >
        {text}
      </code>
      <Button autoFocus={autoFocus} icon={Copy} onClick={onCopy}>
        Copy
      </Button>
    </div>
    <p className="mt-2">Add this line to ~/.ssh/authorized_keys on your servers.</p>
  </FieldGroup>
)
