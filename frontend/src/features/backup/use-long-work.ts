import { useEffect, useRef } from 'react'

import { toast } from '@/ui/notices'
import { useDialogState } from '@/ui/use-dialog-state'

import { openUserId, type Account } from '../account/store'
import { reportAndKeep } from './last-failure'

export interface BackupDialogProps {
  account: Account
  /** The home folder, for short paths. */
  home: string | undefined
  onClose: () => void
}

/** The state of a dialog that can be closed while it is busy. Its work goes on, and a failure becomes a notice. */
export function useLongWork(failureTitle: string, onClose: () => void) {
  const { saving, error, setError, handleSubmit } = useDialogState({ isOpen: true })
  const shown = useRef(false)
  useEffect(() => {
    shown.current = true
    return () => void (shown.current = false)
  }, [])
  return {
    busy: saving,
    error,
    setError,
    isShown: () => shown.current,
    /** Closes this dialog if it is still there, and never another one that was opened since. */
    close: () => shown.current && onClose(),
    run(work: () => Promise<unknown>) {
      const user = openUserId()
      void handleSubmit(() =>
        work().catch(failure => {
          if (shown.current) throw failure
          if (openUserId() === user) reportAndKeep(failureTitle)(failure)
          else toast.error(failureTitle, { description: 'Its account was closed meanwhile.' })
        }),
      )
    },
  }
}
