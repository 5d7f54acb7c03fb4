import { useEffect } from 'react'
import { useNavigate } from 'react-router'

let navigateTo: ((path: string, options?: { state: unknown }) => unknown) | undefined

/** For code outside of React, such as the button of a notice. */
export const goTo = (path: string, state?: unknown) => void navigateTo?.(path, { state })

export function useGoTo() {
  const navigate = useNavigate()
  useEffect(() => void (navigateTo = navigate), [navigate])
}
