import { useLocation } from 'react-router'

import { useAfter } from '@/ui/use-after'

import { SignInFrame } from '../sign-in-frame'
import { UnlockScreen } from './unlock-screen'

/** Shows while one account closes and the next one opens. The code that navigated here also navigates on. */
export function SwitchingPage() {
  const isLate = useAfter(1000)
  const { state } = useLocation()
  if (!isLate && state?.switchingToSignIn) return <SignInFrame isQuiet>{null}</SignInFrame>
  return <UnlockScreen quiet={!isLate} statusText="Switching account…" />
}
