import { ShieldAlert, ShieldQuestion } from 'lucide-react'
import { useEffect, useRef } from 'react'

import type { HostKeyQuestion } from '@/bridge/commands.gen'
import { Button } from '@/ui/button'
import { Dialog } from '@/ui/dialog'
import { reportFailure } from '@/ui/notices'

import { useVault } from '../vault/store'
import { answer, useHostKeyQuestions } from './host-key-store'
import { useQuietKeys } from './quiet-keys'

export function HostKeyPrompt() {
  const question = useHostKeyQuestions(({ questions }) => questions[0])
  return question ? <Prompt key={question.connectionId + question.fingerprint} question={question} /> : null
}

function Prompt({ question }: { question: HostKeyQuestion }) {
  const { kind, hostName, hostname, port, hop, keyType, fingerprint, expected, identityId } = question
  const identity = useVault(({ entries }) => (identityId ? entries.get(identityId)?.label : undefined))
  const cancel = useRef<HTMLButtonElement>(null)
  // Somebody may be typing into a terminal: their next key must not answer.
  const isQuiet = useQuietKeys(500)
  useEffect(() => {
    if (isQuiet) cancel.current?.focus()
  }, [isQuiet])

  const isChanged = kind === 'changed'
  const reply = (accept: boolean) => void answer(question, accept).catch(reportFailure('Could not answer'))
  const place = `${hostname}${port === 22 ? '' : `:${port}`}`
  return (
    <Dialog
      open
      role="alertdialog"
      onOpenChange={() => reply(false)}
      onOpenAutoFocus={event => event.preventDefault()}
      className="w-136"
      title={
        isChanged
          ? 'The key of this server has changed'
          : kind === 'credential'
            ? `Use ${identity ?? 'this identity'} on this server?`
            : 'Trust this server?'
      }
      description={
        <>
          <bdi>{hostName}</bdi> ({place}){hop && `, jump host ${hop.index} of ${hop.count}`}
        </>
      }
      buttons={
        <>
          <Button ref={cancel} onClick={() => reply(false)}>
            Cancel
          </Button>
          <Button variant={isChanged ? 'destructive' : 'primary'} onClick={() => reply(true)}>
            {isChanged ? 'Trust the new key' : 'Trust and connect'}
          </Button>
        </>
      }
    >
      {isChanged && expected && <Fingerprint label="Known until now" text={expected} />}
      <Fingerprint label={isChanged ? `Now (${keyType})` : keyType} text={fingerprint} />
      {isChanged ? (
        <p className="flex gap-2">
          <ShieldAlert size={16} className="mt-0.5 shrink-0 text-destructive-mark" aria-hidden />
          The server was set up anew, or someone is between you and it. Ask whoever runs it.
        </p>
      ) : (
        <p className="flex gap-2 text-muted-foreground">
          <ShieldQuestion size={16} className="mt-0.5 shrink-0" aria-hidden />
          Compare the fingerprint with the one that whoever runs the server can tell you.
        </p>
      )}
    </Dialog>
  )
}

/** Whole and on a line of its own: it is there to be compared. */
const Fingerprint = ({ label, text }: { label: string; text: string }) => (
  <div className="flex flex-col gap-1">
    <span className="text-sm text-muted-foreground">{label}</span>
    <code className="rounded-md border border-input bg-muted px-2 py-1.5 font-mono text-sm whitespace-nowrap select-text">
      {text}
    </code>
  </div>
)
