import { FieldRow } from '@/ui/field'
import { Select, type Option } from '@/ui/select'

import { Group } from './section'
import type { Settings } from './settings'
import { changeSetting, useSettingsStore } from './settings-store'

const keepalives: Option<Settings['sshKeepalive']>[] = [
  { value: 'off', label: 'Off' },
  { value: '15s', label: 'Every 15 seconds' },
  { value: '30s', label: 'Every 30 seconds' },
  { value: '60s', label: 'Every 60 seconds' },
]

const policies: Option<Settings['sshHostKeyPolicy']>[] = [
  { value: 'password', label: 'Ask before a password is sent' },
  { value: 'always', label: 'Always ask' },
  { value: 'refuse', label: 'Refuse unknown keys' },
]

export function Ssh() {
  const { sshKeepalive, sshHostKeyPolicy } = useSettingsStore()
  return (
    <Group>
      <FieldRow label="Keepalive" hint="Tells early that a host has gone, and keeps idle sessions open.">
        <Select
          value={sshKeepalive}
          onChange={keepalive => changeSetting('sshKeepalive', keepalive)}
          options={keepalives}
        />
      </FieldRow>
      <FieldRow label="New host keys" hint="What happens when a server shows a key that velith doesn't know.">
        <Select
          value={sshHostKeyPolicy}
          onChange={policy => changeSetting('sshHostKeyPolicy', policy)}
          options={policies}
        />
      </FieldRow>
    </Group>
  )
}
