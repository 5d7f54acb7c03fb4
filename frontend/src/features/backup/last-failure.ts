// A notice can lie behind the settings, and is gone in seconds. So the settings' section on backups keeps saying what
// went wrong last.
import { create } from 'zustand'

import { AccountChangedError, errorText } from '@/bridge'
import { reportFailure } from '@/ui/notices'

export const useLastFailure = create(() => ({ text: '' }))

export const clearFailure = () => useLastFailure.setState({ text: '' })

export function keepFailure(title: string, failure: unknown) {
  if (!(failure instanceof AccountChangedError))
    useLastFailure.setState({ text: `${title}\n${errorText(failure)}` })
}

export const reportAndKeep = (title: string) => (failure: unknown) => {
  keepFailure(title, failure)
  reportFailure(title)(failure)
}
