import { useRef, useState } from 'react'

import { errorText } from '@/bridge'

/** For a form that goes once its action has succeeded, as a dialog does: one action at a time. */
export function useSubmission(onDone: () => void = () => {}) {
  const [state, setState] = useState({ busy: false, error: '' })
  const isBusy = useRef(false)
  const submit = async (action: () => Promise<unknown>) => {
    if (isBusy.current) return
    isBusy.current = true
    setState({ busy: true, error: '' })
    try {
      await action()
      onDone()
    } catch (failure) {
      setState({ busy: false, error: errorText(failure) })
    } finally {
      isBusy.current = false
    }
  }
  return { ...state, submit: (action: () => Promise<unknown>) => void submit(action) }
}
