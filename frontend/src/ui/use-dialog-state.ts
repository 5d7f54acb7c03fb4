import { useMemo, useRef, useState } from 'react'

import { errorText } from '@/bridge'

interface DialogState<T> {
  isOpen: boolean
  /** What the dialog was opened with. It stays while the dialog fades out. */
  data: T | undefined
  saving: boolean
  error: string
}

/** The state of a dialog that submits something. What arrives after it was closed is ignored. */
export function useDialogState<T = void>() {
  const [state, setState] = useState<DialogState<T>>({
    isOpen: false,
    data: undefined,
    saving: false,
    error: '',
  })
  const opening = useRef<object>(null)
  const submitted = useRef<object>(null)

  const operations = useMemo(() => {
    const change = (part: Partial<DialogState<T>>, during = opening.current) => {
      if (during && during === opening.current) setState(state => ({ ...state, ...part }))
    }
    const close = () => {
      change({ isOpen: false })
      opening.current = null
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
      setSaving: (saving: boolean) => change({ saving }),
      setError: (error: string) => change({ error }),
      /** Runs the action and closes the dialog; a failure shows in the dialog. A second press does nothing. */
      async handleSubmit(action: () => Promise<unknown>) {
        const during = opening.current
        if (!during || submitted.current === during) return
        submitted.current = during
        change({ saving: true, error: '' })
        try {
          await action()
          if (during === opening.current) close()
        } catch (failure) {
          change({ saving: false, error: errorText(failure) }, during)
        } finally {
          if (submitted.current === during) submitted.current = null
        }
      },
    }
  }, [])

  return { ...state, ...operations }
}
