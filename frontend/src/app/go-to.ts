import { useEffect } from 'react'
import { useNavigate } from 'react-router'

let navigateTo: ((path: string) => unknown) | undefined

/** For code outside of React, such as the button of a notice. */
export const goTo = (path: string) => void navigateTo?.(path)

export function useGoTo() {
  const navigate = useNavigate()
  useEffect(() => void (navigateTo = navigate), [navigate])
}
