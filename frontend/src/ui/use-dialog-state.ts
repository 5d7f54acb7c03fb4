import { useEffect, useMemo, useRef, useState } from 'react'

import { AccountChangedError, errorText } from '@/bridge'

import { reportFailure } from './notices'

interface DialogState<T> {
  isOpen: boolean
  /** What the dialog was opened with. It stays while the dialog fades out. */
  data: T | undefined
  saving: boolean
  error: string
}

/** A form that its parent shows and hides, and that is therefore open for as long as it is mounted. */
interface Mounted {
  isOpen: true
  /** Takes the form away once its action has succeeded; it is busy until then. Without it the form stays. */
  onDone?: () => void
}

/**
 * The state of a dialog that submits something. It can be closed before the end, and then only a failure is told: whoever
 * has closed it believes that it is done.
 */
export function useDialogState<T = void>(mounted?: Mounted) {
  const [state, setState] = useState<DialogState<T>>({
    isOpen: mounted !== undefined,
    data: undefined,
    saving: false,
    error: '',
  })
  const opening = useRef<object>(mounted ?? null)
  const submitted = useRef<object>(null)
  const latest = useRef(mounted)
  latest.current = mounted
  const isShown = useRef(true)
  useEffect(() => {
    isShown.current = true
    return () => void (isShown.current = false)
  }, [])

  const operations = useMemo(() => {
    const change = (part: Partial<DialogState<T>>, during = opening.current) => {
      if (during && during === opening.current) setState(state => ({ ...state, ...part }))
    }
    const close = () => {
      change({ isOpen: false })
      opening.current = null
    }
    const succeed = () => {
      // Once this dialog has gone, its parent may show another one, which `onDone` would close.
      if (!isShown.current) return
      if (!latest.current) close()
      else if (latest.current.onDone) latest.current.onDone()
      else change({ saving: false })
    }
    return {
      open(data: T) {
        opening.current = {}
        setState({ isOpen: true, data, saving: false, error: '' })
      },
      close,
      onOpenChange(isOpen: boolean) {
        if (!isOpen) close()
      },
      setError: (error: string) => change({ error }),
      /** Runs the action and closes the dialog; a failure shows in the dialog. A second press does nothing. */
      async handleSubmit(action: () => Promise<unknown>) {
        const during = opening.current
        if (!during || submitted.current === during) return
        submitted.current = during
        change({ saving: true, error: '' })
        try {
          await action()
          if (during === opening.current) succeed()
        } catch (failure) {
          const error = failure instanceof AccountChangedError ? '' : errorText(failure)
          change({ saving: false, error }, during)
          if (!isShown.current && latest.current?.onDone)
            reportFailure('Could not finish what you started')(failure)
        } finally {
          if (submitted.current === during) submitted.current = null
        }
      },
    }
  }, [])

  return { ...state, ...operations }
}
