import { useLocation } from 'react-router'

import { useAfter } from '@/ui/use-after'

import { SignInFrame } from '../sign-in-frame'
import { UnlockScreen } from './unlock-screen'

/** Stands between two accounts. Whoever led here leads on. */
export function SwitchingPage() {
  const isLate = useAfter(1000)
  const { state } = useLocation()
  if (!isLate && state?.switchingToSignIn) return <SignInFrame isQuiet>{null}</SignInFrame>
  return <UnlockScreen quiet={!isLate} statusText="Switching account…" />
}
