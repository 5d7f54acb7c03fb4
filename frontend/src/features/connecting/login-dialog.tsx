import { useRef, type ComponentProps } from 'react'

import { DialogClose, DialogTitle, DialogWindow } from '@/ui/dialog'

import { fullName } from '../hosts/full-name'
import { useDialogKeys } from '../prompts/quiet-keys'
import { LoginCard } from './login-card'

/**
 * Asks with what to sign in where no pane can ask. A server can refuse a login at any time, and somebody may be typing
 * into a terminal by then: what they type there must not go to that server as a password. So the dialog takes the keys
 * only once they have paused.
 */
export function LoginDialog(question: ComponentProps<typeof LoginCard>) {
  const { asked, onCancel } = question
  const card = useRef<HTMLDivElement>(null)
  const { takesKeys, onFocus } = useDialogKeys(() => {
    if (!card.current!.contains(document.activeElement))
      card.current!.querySelector<HTMLElement>('[data-pane-focus]')?.focus()
  })
  return (
    <DialogWindow
      open
      takesKeys={takesKeys}
      onOpenChange={() => takesKeys && onCancel()}
      aria-describedby={undefined}
      onOpenAutoFocus={event => event.preventDefault()}
      className="w-120 flex-col gap-4 overflow-y-auto px-6 py-5"
    >
      <header className="flex items-start justify-between gap-2">
        <DialogTitle>
          Sign in to <bdi>{fullName(asked.host)}</bdi>
        </DialogTitle>
        <DialogClose />
      </header>
      <div ref={card} onFocus={onFocus}>
        <LoginCard {...question} />
      </div>
    </DialogWindow>
  )
}
