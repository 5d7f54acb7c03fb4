// Secrets that somebody copies or selects: they can be pasted for a while, and not once the vault is locked.
import type { ClipboardEvent, SyntheticEvent } from 'react'

import { callCommand } from '@/bridge'

import { textOf, type TextField } from './edit-target'
import { reportFailure, toast } from './notices'

/** Long enough to open a password manager and make an entry there. */
const seconds = 120

/** False when the secret could not be copied. Either way a notice tells. */
export const copySecret = (text: string, title = 'Copied') =>
  callCommand('plugin:clipboard-manager|write_secret', { text, seconds }).then(
    () => {
      toast.success(title, { description: 'It can be pasted for two minutes.' })
      return true
    },
    failure => {
      reportFailure('Could not copy the secret')(failure)
      return false
    },
  )

/** The properties of a field that shows a secret. */
export const secretField = { 'data-secret': true, onCopy: takeCopy, onCut: takeCopy, onSelect: takeSelection }

export const showsSecret = (field: HTMLElement) => 'secret' in field.dataset

function selectedIn(field: TextField): string {
  const { value, start, end } = textOf(field)
  return field.type === 'password' ? '' : value.slice(start, end) // nothing can be copied from behind the dots
}

async function takeCopy(event: ClipboardEvent<TextField>) {
  const text = selectedIn(event.currentTarget)
  if (!text) return
  event.preventDefault()
  if ((await copySecret(text)) && event.type === 'cut') document.execCommand('delete')
}

let timer: ReturnType<typeof setTimeout> | undefined

/** The middle button pastes what was selected last, also long after its field is gone. */
function takeSelection({ currentTarget }: SyntheticEvent<TextField>) {
  const text = selectedIn(currentTarget)
  if (!text) return
  clearTimeout(timer)
  const forget = () => callCommand('plugin:clipboard-manager|forget_selection', { text })
  timer = setTimeout(() => void forget().catch(() => {}), seconds * 1000)
}
