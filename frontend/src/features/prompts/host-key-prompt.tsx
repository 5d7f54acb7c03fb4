import { ShieldAlert, ShieldCheck, ShieldQuestion } from 'lucide-react'

import { Button } from '@/ui/button'

import { addressText } from '../hosts/address'
import { fullName } from '../hosts/full-name'
import { useHosts } from '../hosts/store'
import { useVault } from '../records/vault-store'
import { AskingAgent } from './asking-agent'
import { PromptDialog } from './prompt-dialog'
import { answer, type Prompt } from './store'

export function HostKeyPrompt({ prompt }: { prompt: Prompt & { about: 'hostKey' } }) {
  const { hostId, kind, hostName, hostname, port, hop, keyType, fingerprint, expected, identityId } =
    prompt.key
  const identity = useVault(({ entries }) => (identityId ? entries.get(identityId)?.label : undefined))
  const host = useHosts(({ hosts }) => hosts.get(hostId))
  // A teammate can have written the key of another server into a team's record.
  const isOwn = !host?.teamId
  const isChanged = kind === 'changed'
  const [title, acceptance] = {
    firstUse: ['Trust this server?', 'Trust and connect'],
    inVault: ['Trust this server?', 'Trust'],
    credential: [
      <>
        Use <bdi>{identity ?? 'this sign-in'}</bdi> on this server?
      </>,
      'Trust and connect',
    ],
    changed: ['The key of this server has changed', 'Trust the new key'],
  }[kind]
  return (
    <PromptDialog
      title={title}
      description={
        <span className="flex flex-wrap items-baseline gap-x-2 wrap-anywhere">
          <bdi className="font-medium text-foreground">{host ? fullName(host) : hostName}</bdi>
          <bdi className="font-terminal text-sm select-text">
            {addressText({ host: hostname, port, username: '' })}
          </bdi>
          {hop && `jump host ${hop.index} of ${hop.count}`}
        </span>
      }
      note={<AskingAgent prompt={prompt} />}
      onCancel={() => answer(prompt, false)}
      accept={
        <Button variant={isChanged ? 'destructive' : 'primary'} onClick={() => answer(prompt, true)}>
          {acceptance}
        </Button>
      }
    >
      {isChanged && expected && <Fingerprint label="Known until now" text={expected} />}
      <Fingerprint label={isChanged ? `Now (${keyType})` : `Fingerprint (${keyType})`} text={fingerprint} />
      {isChanged ? (
        <p className="flex gap-2">
          <ShieldAlert size={16} className="mt-0.5 shrink-0 text-destructive-mark" aria-hidden />
          The server was set up anew, or someone is between you and it. Ask whoever runs it.
        </p>
      ) : kind === 'inVault' || (kind === 'credential' && isOwn && expected === fingerprint) ? (
        <p className="flex gap-2 text-muted-foreground">
          <ShieldCheck size={16} className="mt-0.5 shrink-0" aria-hidden />
          {kind === 'inVault'
            ? 'This is the key that your vault has for it.'
            : 'The server has the same key as before. Only the sign-in is new here.'}
        </p>
      ) : (
        <p className="flex gap-2 text-muted-foreground">
          <ShieldQuestion size={16} className="mt-0.5 shrink-0" aria-hidden />
          Ask whoever runs the server for its fingerprint, and compare.
        </p>
      )}
    </PromptDialog>
  )
}

/** The fingerprint stands whole and on a line of its own, so that it can be compared. */
const Fingerprint = ({ label, text }: { label: string; text: string }) => (
  <div className="flex flex-col gap-1">
    <span className="text-sm text-muted-foreground">{label}</span>
    <code className="rounded-md border border-input bg-muted px-2 py-1.5 font-terminal text-base whitespace-nowrap select-text">
      {text}
    </code>
  </div>
)
