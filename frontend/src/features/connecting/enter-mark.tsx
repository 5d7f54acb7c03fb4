import { CornerDownLeft } from 'lucide-react'

import { classes } from '@/ui/classes'

/**
 * Stands in a button that Enter also presses from the list or terminal beside it. Both lie in a `group/enter`, and the
 * mark shows only while one of them has the keyboard: elsewhere Enter does something else.
 */
export const EnterMark = ({ isEarly = false }: { isEarly?: boolean }) => (
  <CornerDownLeft
    size={14}
    aria-hidden
    className={classes(
      'hidden in-focus:block group-has-[[data-pane-focus]:focus]/enter:block',
      isEarly && 'opacity-40',
    )}
  />
)
