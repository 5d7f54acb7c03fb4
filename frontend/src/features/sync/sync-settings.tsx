import { Button } from '@/ui/button'
import { ErrorLine } from '@/ui/error-line'
import { FieldRow } from '@/ui/field'
import { toast } from '@/ui/notices'
import { Switch } from '@/ui/switch'
import { timeAgo } from '@/ui/time'
import { useDialogState } from '@/ui/use-dialog-state'
import { counted } from '@/ui/words'

import { Group } from '../settings/section'
import { changeSetting, useSettingsStore } from '../settings/settings-store'
import { currentRun, syncNow } from './engine'
import { KeptCopyList } from './kept-copy-list'
import { keepNewEntriesHere, syncAllEntries } from './mode'
import { stateOf } from './state-look'
import { recount, useSyncStatus } from './status'

export default function SyncSettings() {
  return (
    <>
      <State />
      <Group title="Kept copies">
        <KeptCopyList />
      </Group>
      <Choices />
    </>
  )
}

function State() {
  const status = useSyncStatus()
  const { name, icon: Icon, detail } = stateOf(status)
  const { saving, handleSubmit } = useDialogState({ isOpen: true })
  return (
    <Group>
      <div className="flex items-center gap-3">
        <Icon size={20} className="shrink-0 text-muted-foreground" aria-hidden />
        <div role="status" className="min-w-0 grow">
          <p className="font-medium">{name}</p>
          <p className="text-sm text-muted-foreground">
            {detail} Last synced {status.lastSyncedAt ? timeAgo(status.lastSyncedAt) : 'never'}.
          </p>
        </div>
        <Button busy={saving} onClick={() => handleSubmit(syncNow)}>
          Sync now
        </Button>
      </div>
      {status.failure && <ErrorLine>{status.failure}</ErrorLine>}
    </Group>
  )
}

function Choices() {
  const { mode, deviceOnly } = useSyncStatus()
  const settingsSync = useSettingsStore(settings => settings.settingsSync === true)
  const { saving, error, handleSubmit } = useDialogState({ isOpen: true })
  const setMode = (isOn: boolean) =>
    handleSubmit(async () => {
      const run = currentRun()
      await (isOn ? syncAllEntries : keepNewEntriesHere)(run)
      if (isOn) toast.dismiss('entries-stayed')
      await recount(run)
      void syncNow()
    })
  return (
    <Group title="What is synced">
      <FieldRow
        label="Sync my entries"
        hint="When it is off, new entries stay on this device. Those that sync go on doing so."
        error={error}
      >
        <Switch checked={mode === 'synced'} onChange={setMode} />
      </FieldRow>
      {mode === 'synced' && deviceOnly > 0 && (
        <div className="flex items-center justify-between gap-6 rounded-md border border-border py-2 pr-2 pl-3">
          <p>{counted(deviceOnly, 'entry is', 'entries are')} only on this device</p>
          <Button busy={saving} onClick={() => setMode(true)}>
            Sync them
          </Button>
        </div>
      )}
      <FieldRow label="Sync my settings" hint="Theme, start page, tabs, scrolling, terminal and keepalive.">
        <Switch checked={settingsSync} onChange={isOn => changeSetting('settingsSync', isOn)} />
      </FieldRow>
    </Group>
  )
}
