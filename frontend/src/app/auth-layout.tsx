import { useEffect, useState } from 'react'

import { UpdateNotice } from '@/features/updates/update-notice'
import { BrandMark } from '@/ui/brand-mark'

import { PageLayers, type Fade } from './page-layers'
import { SignInFrame } from './sign-in-frame'
import { useStartupSplashStore } from './startup-splash'

const screenFade: Fade = { duration: 160 }

/** Each pattern matches the addresses of one screen, which stays while the address changes between them. */
const screens = [/^\/auth\/sign-(in|up)$/, /^\/encryption-setup/]

/** The screens that make, open and recover an account. */
export function AuthLayout() {
  const isWriting = useStartupSplashStore(({ writing }) => writing)
  const isDrawn = useAfterFirstFrames()
  return (
    <SignInFrame isQuiet={isWriting || !isDrawn}>
      {!isWriting && (
        <>
          <BrandMark data-brand-mark className="mx-auto mb-6 block size-16 short:hidden" />
          <PageLayers
            keyOf={matches => {
              const path = matches.at(-1)?.pathname ?? ''
              return screens.find(screen => screen.test(path))?.source ?? path
            }}
            exitOf={() => screenFade}
          />
          <UpdateNotice />
        </>
      )}
    </SignInFrame>
  )
}

function useAfterFirstFrames() {
  const [isDrawn, setDrawn] = useState(false)
  useEffect(() => {
    let frame = requestAnimationFrame(() => {
      frame = requestAnimationFrame(() => setDrawn(true))
    })
    return () => cancelAnimationFrame(frame)
  }, [])
  return isDrawn
}
