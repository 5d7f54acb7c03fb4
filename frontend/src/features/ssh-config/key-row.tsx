import { KeyRound } from 'lucide-react'
import { useId } from 'react'

import type { ScannedKey } from '@/bridge/commands.gen'
import { Button } from '@/ui/button'
import { CutText } from '@/ui/cut-text'
import { ErrorLine } from '@/ui/error-line'
import { PasswordInput } from '@/ui/field'

import { keyTypeName } from '../vault/keys'

/** A key file that is about to be copied into the vault. */
export function KeyRow({
  file,
  passphrase,
  refusal,
  isLeftOut,
  onPassphrase,
  onLeaveOut,
}: {
  file: ScannedKey
  passphrase: string
  refusal: string | undefined
  isLeftOut: boolean
  onPassphrase: (passphrase: string) => void
  onLeaveOut: (isLeftOut: boolean) => void
}) {
  const refusalId = useId()
  const isRefused = refusal !== undefined && !isLeftOut
  return (
    <div
      role="group"
      aria-label={`Key ${file.fileName}`}
      className="grid grid-cols-[16px_minmax(0,1fr)_80px_minmax(0,2fr)_96px] items-center gap-x-2 gap-y-1"
    >
      <KeyRound size={16} aria-hidden />
      <CutText className="font-medium">{file.fileName}</CutText>
      <span className="text-sm text-muted-foreground">{keyTypeName(file.keyType ?? '')}</span>
      {file.encrypted && !isLeftOut ? (
        <PasswordInput
          aria-label={`Passphrase of ${file.fileName}`}
          aria-invalid={isRefused || undefined}
          aria-describedby={isRefused ? refusalId : undefined}
          placeholder="Passphrase"
          value={passphrase}
          onChange={event => onPassphrase(event.target.value)}
        />
      ) : (
        <span className="truncate text-sm text-muted-foreground">
          {isLeftOut ? 'Left out: its hosts ask when connecting' : 'Is copied into the vault'}
        </span>
      )}
      <Button onClick={() => onLeaveOut(!isLeftOut)}>{isLeftOut ? 'Import it' : 'Leave out'}</Button>
      {isRefused && (
        <div className="col-[4/-1]">
          <ErrorLine id={refusalId}>{refusal}</ErrorLine>
        </div>
      )}
    </div>
  )
}
