import { Copy, Save, TriangleAlert } from 'lucide-react'
import { useState } from 'react'

import { callCommand, saveText } from '@/bridge'
import { Button } from '@/ui/button'
import { Checkbox } from '@/ui/checkbox'
import { Dialog } from '@/ui/dialog'
import { Field, PasswordInput } from '@/ui/field'
import { reportFailure, toast } from '@/ui/notices'
import { copySecret } from '@/ui/secrets'
import { useDialogState } from '@/ui/use-dialog-state'

import { changeAccount, hasServer, userOf, type Account } from './store'
import { finishUpgradeFirst, hasHandedOverRecoveryKey } from './upgrade-state'
import { confirmRecovery, wrongPassword } from './vaults'

/**
 * Shows the words of a recovery key, and has the person confirm that they are saved. A vault without a server lies in a
 * file that only this computer's keyring opens.
 */
export function RecoveryKey({
  words,
  isLocal,
  isSaved,
  onSaved,
}: {
  words: string[]
  isLocal?: boolean | undefined
  isSaved: boolean
  onSaved: (isSaved: boolean) => void
}) {
  const text = words.join(' ')
  return (
    <>
      <div className="flex flex-col gap-2">
        <ol
          aria-label="Recovery key"
          className="grid grid-cols-4 gap-x-2 gap-y-1 rounded-md border border-input bg-muted p-3 font-mono text-sm short:gap-y-0 short:py-2"
        >
          {words.map((word, i) => (
            <li key={i} className="flex gap-2">
              <span className="w-4 shrink-0 text-right text-muted-foreground">{i + 1}</span>
              {word}
            </li>
          ))}
        </ol>
        <div className="grid grid-cols-2 gap-2">
          <Button autoFocus icon={Copy} onClick={() => void copySecret(text, 'Recovery key copied')}>
            Copy
          </Button>
          <Button
            icon={Save}
            onClick={() => void save(text).catch(reportFailure('Could not save the recovery key'))}
          >
            Save as a file…
          </Button>
        </div>
      </div>
      <p className="flex gap-2 text-sm">
        <TriangleAlert size={16} className="mt-0.5 shrink-0 text-warning-mark" aria-hidden />
        Keep them away from this computer.{' '}
        {isLocal
          ? 'They open the vault only together with its keyring: if that is lost, only a backup helps.'
          : 'Without your password and these words nobody can open the vault.'}
      </p>
      <Checkbox checked={isSaved} onChange={onSaved}>
        I have saved my recovery key.
      </Checkbox>
    </>
  )
}

async function save(text: string) {
  const options = { title: 'Save the recovery key', defaultPath: 'velith-recovery-key.txt' }
  const path = await saveText(`${text}\n`, options)
  if (path) toast.success('Recovery key written', { description: path })
}

async function makeKey(account: Account, password: string): Promise<{ words: string[]; blob?: string }> {
  if (hasServer(account)) return (await import('./server-keys')).newRecoveryKey(userOf(account), { password })
  const { userId, hasPassword } = account
  if (await hasHandedOverRecoveryKey(userId)) throw new Error(finishUpgradeFirst)
  const key = await callCommand('km_local_vault_new_recovery_key', {
    userId,
    password: hasPassword ? password : null,
  })
  return { words: key.split(' ') }
}

export function NewRecoveryKey({ account, onClose }: { account: Account; onClose: () => void }) {
  const [password, setPassword] = useState('')
  const [made, setMade] = useState<Awaited<ReturnType<typeof makeKey>>>()
  const words = made?.words
  const [isSaved, setSaved] = useState(false)
  const { saving, error, handleSubmit } = useDialogState({ isOpen: true })
  const { userId, hasPassword } = account

  const create = async () => {
    const key = await makeKey(account, password).catch(wrongPassword('Your password is incorrect.'))
    changeAccount(userId, { recoveryConfirmed: false })
    for (const notice of ['recovery-proof-key', 'newer-recovery-key']) toast.dismiss(notice) // they ask for a new key
    setMade(key)
  }
  const confirm = async () => {
    if (await confirmRecovery(userId, made?.blob)) toast.success('Recovery key saved')
    onClose()
  }

  return (
    <Dialog
      open
      // The old key stops working as soon as the new one is made. Whoever closed the dialog before saving the new words
      // would have no recovery key.
      onOpenChange={() => saving || words || onClose()}
      title="New recovery key"
      description={
        words
          ? 'Save these 24 words. They are shown only now; the old recovery key no longer works.'
          : 'A new recovery key replaces the old one, which stops working.'
      }
      error={error}
      onSubmit={() => handleSubmit(words ? confirm : create)}
      buttons={
        <>
          {!words && (
            <Button disabled={saving} onClick={onClose}>
              Cancel
            </Button>
          )}
          <Button
            type="submit"
            variant="primary"
            busy={saving}
            disabled={words ? !isSaved : hasPassword && !password}
          >
            {words ? 'Done' : 'Create recovery key'}
          </Button>
        </>
      }
    >
      {words && <RecoveryKey words={words} isLocal={!account.server} isSaved={isSaved} onSaved={setSaved} />}
      {!words && hasPassword && (
        <Field label="Confirm with your password">
          <PasswordInput value={password} onChange={event => setPassword(event.target.value)} />
        </Field>
      )}
    </Dialog>
  )
}
