import { useRef, useState } from 'react'

import { errorText } from '@/bridge'

/** One action at a time. With `onDone` the form goes once its action has succeeded, and is busy until then. */
export function useSubmission(onDone?: () => void) {
  const [state, setState] = useState({ busy: false, error: '' })
  const isBusy = useRef(false)
  const submit = async (action: () => Promise<unknown>) => {
    if (isBusy.current) return
    isBusy.current = true
    setState({ busy: true, error: '' })
    try {
      await action()
      if (onDone) onDone()
      else setState({ busy: false, error: '' })
    } catch (failure) {
      setState({ busy: false, error: errorText(failure) })
    } finally {
      isBusy.current = false
    }
  }
  return { ...state, submit: (action: () => Promise<unknown>) => void submit(action) }
}
