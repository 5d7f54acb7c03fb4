import { useState } from 'react'

import { errorText } from '@/bridge'
import { Field, TextInput } from '@/ui/field'
import { Segments } from '@/ui/segments'
import { useLeftFields } from '@/ui/use-left-fields'

import { useSettingsStore } from '../settings/settings-store'
import { chooseServer, cloud, currentServer, readAddress, type Server } from './address'
import { request, UnreachableError } from './request'

const modes = [
  { value: 'cloud', label: 'velith Cloud' },
  { value: 'standalone', label: 'Self-hosted' },
] as const

/** The fields in which a server is chosen, for a page or a dialog. */
export function useServerForm() {
  const [mode, setMode] = useState(currentServer()?.mode ?? 'standalone')
  const [address, setAddress] = useState(useSettingsStore.getState().selfHostedUrl)
  const [silence, setSilence] = useState('')
  const { shown, refuse } = useLeftFields()
  const { server, fault } = mode === 'cloud' ? { server: cloud(), fault: '' } : readAddress(address)
  return {
    /** Writes the choice into the settings. When it won't do, the field says why. */
    async choose(): Promise<boolean> {
      setSilence('')
      const reason = server?.mode === 'standalone' ? await whyNoAnswer(server) : ''
      if (reason) setSilence(`No velith server answers at ${server!.url}. ${reason}`)
      if (!server || reason) refuse()
      else await chooseServer(server)
      return Boolean(server) && !reason
    },
    fields: (
      <>
        {cloud() && <Segments label="Server" value={mode} onChange={setMode} options={modes} />}
        {mode === 'standalone' && (
          <Field label="Server address" error={shown('address', fault) || silence}>
            <TextInput
              autoFocus
              inputMode="url"
              value={address}
              placeholder="sync.example.com"
              onChange={event => {
                setAddress(event.target.value)
                setSilence('')
              }}
            />
          </Field>
        )}
      </>
    ),
    note: cloud()
      ? undefined
      : 'This build of velith has no cloud service. Use a server of your own, or no server at all.',
  }
}

async function whyNoAnswer(server: Server): Promise<string> {
  try {
    const { ok, status } = await request('/api/health', { server, userId: null, timeout: 10_000 })
    return ok ? '' : `The answer had the status ${status}.`
  } catch (failure) {
    const reason = failure instanceof UnreachableError ? failure.reason : errorText(failure)
    return reason.replace(/^./, first => first.toUpperCase())
  }
}
