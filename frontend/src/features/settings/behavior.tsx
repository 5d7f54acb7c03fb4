import { FieldRow } from '@/ui/field'
import { Select, type Option } from '@/ui/select'
import { Switch } from '@/ui/switch'

import { Group } from './section'
import type { Settings } from './settings'
import { changeSetting, useSettingsStore } from './settings-store'

const speeds: Option<Settings['scrolling']['speed']>[] = [
  { value: 'very-slow', label: 'Very slow' },
  { value: 'slow', label: 'Slow' },
  { value: 'normal', label: 'Normal' },
  { value: 'fast', label: 'Fast' },
  { value: 'very-fast', label: 'Very fast' },
]

const smoothings: Option<Settings['scrolling']['smoothing']>[] = [
  { value: 'off', label: 'Off' },
  { value: 'short', label: 'Short' },
  { value: 'medium', label: 'Medium' },
  { value: 'long', label: 'Long' },
]

export function Behavior({ startPages }: { startPages: Option<Settings['startPage']>[] }) {
  const { startPage, showSidebarToggle, allowMixedTabs, scrolling } = useSettingsStore()
  const scroll = (change: Partial<typeof scrolling>) =>
    changeSetting('scrolling', { ...scrolling, ...change })
  return (
    <>
      <Group title="Window">
        {startPages.length > 1 && (
          <FieldRow label="Start page" hint="What velith opens with.">
            <Select
              value={startPage}
              onChange={page => changeSetting('startPage', page)}
              options={startPages}
            />
          </FieldRow>
        )}
        <FieldRow label="Sidebar button" hint="Shows and hides the sidebar, from the title bar.">
          <Switch checked={showSidebarToggle} onChange={shown => changeSetting('showSidebarToggle', shown)} />
        </FieldRow>
        <FieldRow
          label="Keep editors in the same window as terminals"
          hint="Otherwise files open in a window of their own."
        >
          <Switch checked={allowMixedTabs} onChange={mix => changeSetting('allowMixedTabs', mix)} />
        </FieldRow>
      </Group>
      <Group title="Scrolling">
        <FieldRow label="Speed" hint="Holding Alt makes it five times as fast.">
          <Select value={scrolling.speed} onChange={speed => scroll({ speed })} options={speeds} />
        </FieldRow>
        <FieldRow label="Smoothing">
          <Select
            value={scrolling.smoothing}
            onChange={smoothing => scroll({ smoothing })}
            options={smoothings}
          />
        </FieldRow>
      </Group>
    </>
  )
}
