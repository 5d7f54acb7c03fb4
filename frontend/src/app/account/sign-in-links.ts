// Links that a browser hands over at the end of a sign-in there. Such a link doesn't prove the password, which alone
// opens the vault, so it leads to the sign-in form with the email filled in.
import { useEffect, useState } from 'react'
import { useLocation, useNavigate, type NavigateFunction } from 'react-router'

import { callCommand, environment, errorText, listenEvent, sha256, useSubscription } from '@/bridge'
import { toast } from '@/ui/notices'

import { useSigningIn } from '@/features/account/store'
import { openUser } from '@/features/account/vaults'
import { loadLocalSettings } from '@/features/settings/settings-store'

import { signInPath } from './leaving'
import { useGuard } from './stage'

const refused = 'The sign-in link was refused.'

const isCallback = (link: string) =>
  link.startsWith(`${environment?.deeplinkScheme ?? 'velith'}://auth/callback`)

export function useSignInLinks() {
  const navigate = useNavigate()
  const [links, setLinks] = useState<string[]>([])
  const take = (more: string[] | null) => {
    if (more?.some(isCallback)) setLinks(links => [...links, ...more.filter(isCallback)])
  }
  useSubscription(() => listenEvent('deep-link://new-url', ({ payload }) => take(payload)), [])
  useEffect(() => {
    callCommand('plugin:deep-link|get_current').then(take, failure =>
      console.warn('[OAuth] Failed to read launch deep-link:', failure),
    )
  }, [])

  // Links wait until the guard has ended: before that, nobody knows whether a vault opens.
  const { pathname } = useLocation()
  const isSettled = useGuard(
    ({ stage }) => stage.name === 'open' || stage.name === 'password' || stage.name === 'failed',
  )
  const mayFollow = isSettled || /^\/(auth|recovery)\//.test(pathname)
  useEffect(() => {
    if (!mayFollow || links.length === 0) return
    setLinks([])
    for (const link of links) void follow(link, navigate)
  }, [mayFollow, links])
}

async function follow(link: string, navigate: NavigateFunction) {
  if (!(await isNew(link))) return
  if (await openUser())
    return void toast.error('Could not complete the sign-in', {
      description: 'Sign out before you use a sign-in link.',
    })
  const show = (state: object, to = signInPath) => navigate(to, { replace: true, flushSync: true, state })
  useSigningIn.setState({ wantsSignIn: true })
  const query = URL.parse(link)?.searchParams
  const code = query?.get('code')
  if (!code || query?.has('error')) return show({ error: refused })
  await show({})
  try {
    await loadLocalSettings()
    const { exchangeLinkCode } = await import('@/features/server/auth')
    const { email, pending } = await exchangeLinkCode(code)
    await (pending ? show({}, `/auth/verify-2fa?${new URLSearchParams({ pending })}`) : show({ email }))
  } catch (failure) {
    await show({ error: errorText(failure) })
  }
}

/** The link with which the program was started arrives again with each reload of the page, but counts only once. */
async function isNew(link: string): Promise<boolean> {
  const key = `velith.seenLink.${await sha256(link)}`
  if (sessionStorage.getItem(key)) return false
  sessionStorage.setItem(key, '1')
  return true
}
