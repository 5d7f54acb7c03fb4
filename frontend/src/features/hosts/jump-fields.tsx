import { ArrowDown, ArrowUp, X } from 'lucide-react'
import { useId, useRef, useState, type KeyboardEvent, type Ref } from 'react'

import { IconButton } from '@/ui/button'
import { CutText } from '@/ui/cut-text'
import { FieldGroup } from '@/ui/field'
import { SearchField } from '@/ui/search-field'
import { itemLook } from '@/ui/surface'

import { addressText } from './address'
import { fullName } from './full-name'
import { HostIcon } from './host-icon'
import { searchHosts } from './search'
import type { DraftProps } from './sign-in-fields'
import { useHosts } from './store'
import { useFoldersOf, useHostsOf } from './of-vault'

const mostJumps = 8
const mostMatches = 5

export function JumpFields({ host, vault, draft: { jumpHostIds: ids }, change }: DraftProps) {
  const hosts = useHosts(state => state.hosts)
  const field = useRef<HTMLInputElement>(null)
  const move = (from: number, to: number) => {
    if (to >= 0) change({ jumpHostIds: ids.toSpliced(from, 1).toSpliced(to, 0, ids[from]!) })
  }
  const remove = (i: number) => {
    change({ jumpHostIds: ids.toSpliced(i, 1) })
    field.current?.focus()
  }
  return (
    <FieldGroup label="Jump hosts">
      {ids.map((id, i) => {
        const jumpHost = hosts.get(id)
        const name = jumpHost ? fullName(jumpHost, true) : 'A host that was deleted'
        return (
          <div key={id} className="flex items-center gap-1">
            <span className="w-6 shrink-0 pl-2 text-muted-foreground tabular-nums">{i + 1}</span>
            <CutText className="grow">{name}</CutText>
            {ids.length > 1 && (
              <>
                <IconButton
                  label={`Go through ${name} earlier`}
                  icon={ArrowUp}
                  onClick={() => move(i, i - 1)}
                />
                <IconButton
                  label={`Go through ${name} later`}
                  icon={ArrowDown}
                  onClick={() => move(i, i + 1)}
                />
              </>
            )}
            <IconButton label={`Remove ${name}`} icon={X} onClick={() => remove(i)} />
          </div>
        )
      })}
      <HostPicker
        ref={field}
        vault={vault}
        isFull={ids.length >= mostJumps}
        except={[...ids, host?.id]}
        onPick={id => change({ jumpHostIds: [...ids, id] })}
      />
    </FieldGroup>
  )
}

/** A search instead of a list to choose from: some people have thousands of hosts. */
function HostPicker({
  ref,
  vault,
  isFull,
  except,
  onPick,
}: {
  ref: Ref<HTMLInputElement>
  vault: string | null
  isFull: boolean
  except: (string | undefined)[]
  onPick: (id: string) => void
}) {
  const [hosts, folders] = [useHostsOf(vault), useFoldersOf(vault)]
  const [text, setText] = useState('')
  const [at, setAt] = useState(0)
  const id = useId()
  const others = hosts.filter(host => !except.includes(host.id))
  const matches = text.trim() ? searchHosts(others, folders, text).slice(0, mostMatches) : []

  const search = (text: string) => {
    setText(text)
    setAt(0)
  }
  const pick = (id: string) => {
    onPick(id)
    search('')
  }
  const keyDown = (event: KeyboardEvent) => {
    if (!text) return
    if (event.key === 'ArrowDown') setAt(Math.min(at + 1, matches.length - 1))
    else if (event.key === 'ArrowUp') setAt(Math.max(at - 1, 0))
    else if (event.key === 'Escape') search('')
    else if (event.key !== 'Enter') return
    else if (matches[at]) pick(matches[at].id)
    event.preventDefault()
  }

  return (
    <>
      <SearchField
        ref={ref}
        aria-label="Add a jump host"
        aria-controls={id}
        aria-activedescendant={matches[at] && `${id}-${at}`}
        data-takes-escape={text ? '' : undefined}
        placeholder={
          isFull ? `A route has at most ${mostJumps} jump hosts` : 'Search a host to connect through'
        }
        readOnly={isFull}
        value={text}
        onChange={event => search(event.target.value)}
        onKeyDown={keyDown}
      />
      {text.trim() && (
        <div
          id={id}
          role="listbox"
          aria-label="Matching hosts"
          ref={list => list?.scrollIntoView({ block: 'nearest' })}
        >
          {matches.map((host, i) => (
            <div
              key={host.id}
              id={`${id}-${i}`}
              role="option"
              aria-selected={i === at}
              data-highlighted={i === at ? '' : undefined}
              className={itemLook}
              onMouseMove={() => setAt(i)}
              onMouseDown={event => event.preventDefault()}
              onClick={() => pick(host.id)}
            >
              <HostIcon os={host.os} />
              <CutText className="grow">{fullName(host, true)}</CutText>
              <CutText className="max-w-1/2 shrink-0 font-terminal text-sm">{addressText(host)}</CutText>
            </div>
          ))}
          {matches.length === 0 && (
            <p className="px-2 text-muted-foreground">Nothing matches "{text.trim()}".</p>
          )}
        </div>
      )}
    </>
  )
}
