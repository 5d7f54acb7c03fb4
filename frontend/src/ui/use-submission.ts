import { useRef, useState } from 'react'

import { errorText } from '@/bridge'

/** For a dialog that is there only while it is open: one action at a time, which closes it when it succeeds. */
export function useSubmission(onDone: () => void) {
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
