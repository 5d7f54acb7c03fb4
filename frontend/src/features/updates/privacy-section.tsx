import { FieldRow } from '@/ui/field'
import { Switch } from '@/ui/switch'

import { tellUnsaved } from '../settings/dialog-store'
import { Privacy } from '../settings/privacy'
import { changeRecord, useUpdates } from './state'

const setReports = (isOn: boolean) =>
  changeRecord(() => ({ telemetryOptIn: isOn, diagnosticsId: isOn ? crypto.randomUUID() : null }))

export default function PrivacySection() {
  const { bundleType, record } = useUpdates()
  if (bundleType !== 'program') return <Privacy />
  return (
    <Privacy>
      <p>
        To find and fetch updates, velith tells its release service which version it is, the kind of system
        that it runs on, and its update channel. Beyond that it connects only to the servers that you open,
        and to the server of your account if you have one: that gets your vault only sealed.
      </p>
      <FieldRow
        label="Report failed updates"
        hint="When velith has to go back to an earlier version, it sends both versions, the time, the number of failed starts and a random id."
      >
        <Switch
          checked={record.telemetryOptIn ?? false}
          onChange={isOn => void setReports(isOn).catch(tellUnsaved)}
        />
      </FieldRow>
    </Privacy>
  )
}
