import { useEffect, useState } from 'react'

import { callCommand } from '@/bridge'
import { FieldRow } from '@/ui/field'
import { Select, type Option } from '@/ui/select'
import { Stepper } from '@/ui/stepper'

import { Group } from '../settings/section'
import { SessionLogs } from './session-log-settings'
import { fontSizes, type Settings } from '../settings/settings'
import { changeSetting, useSettingsStore } from '../settings/settings-store'
import { fontChoices, withShippedFont } from '../settings/terminal-fonts'

type Cursor = Settings['terminal']['cursorStyle']

/** The fonts to choose from, each written in itself. There are none until the computer's own are known. */
function useFonts(chosen: string): Option<string>[] {
  const [installed, setInstalled] = useState<string[]>()
  useEffect(() => {
    callCommand('system_monospaced_fonts').then(setInstalled, failure => {
      console.error('[Settings] Could not list the fonts:', failure)
      setInstalled([])
    })
  }, [])
  if (!installed) return []
  return fontChoices(installed, chosen).map(([font, value]) => ({
    value,
    label: (
      <span style={{ fontFamily: withShippedFont(value) }}>{font === 'monospace' ? 'Monospace' : font}</span>
    ),
  }))
}

const scrollbacks = [1000, 5000, 10_000, 50_000, 100_000]

const cursors: Option<Cursor>[] = [
  { value: 'block', label: 'Block' },
  { value: 'bar', label: 'Bar' },
  { value: 'underline', label: 'Underline' },
]

export function Terminal() {
  const terminal = useSettingsStore(({ terminal }) => terminal)
  const { fontFamily, fontSize, scrollback, cursorStyle } = terminal
  const change = (part: Partial<typeof terminal>) => changeSetting('terminal', { ...terminal, ...part })
  const lengths = [...new Set([...scrollbacks, scrollback])].sort((a, b) => a - b)
  return (
    <>
      <Preview />
      <Group title="Text">
        <FieldRow label="Font">
          <Select
            value={fontFamily}
            onChange={fontFamily => change({ fontFamily })}
            options={useFonts(fontFamily)}
          />
        </FieldRow>
        <FieldRow label="Size">
          <Stepper value={fontSize} onChange={fontSize => change({ fontSize })} {...fontSizes} unit="px" />
        </FieldRow>
        <FieldRow label="Cursor">
          <Select value={cursorStyle} onChange={cursorStyle => change({ cursorStyle })} options={cursors} />
        </FieldRow>
      </Group>
      <Group title="Output">
        <FieldRow label="Scrollback" hint="How far back a terminal can be scrolled.">
          <Select
            value={String(scrollback)}
            onChange={lines => change({ scrollback: Number(lines) })}
            options={lengths.map(lines => ({
              value: String(lines),
              label: `${lines.toLocaleString('en')} lines`,
            }))}
          />
        </FieldRow>
      </Group>
      <SessionLogs />
    </>
  )
}

const cursorLooks: Record<Cursor, string> = {
  block: 'bg-(--terminal-cursor)',
  bar: 'border-l-2 border-(--terminal-cursor)!',
  underline: 'border-b-2 border-(--terminal-cursor)!',
}

/** A few lines as a terminal will show them. */
function Preview() {
  const { fontFamily, fontSize, cursorStyle } = useSettingsStore(({ terminal }) => terminal)
  const prompt = (
    <>
      <span className="text-(--terminal-green)">root@web1</span>:
      <span className="text-(--terminal-blue)">~</span>#{' '}
    </>
  )
  return (
    <pre
      aria-hidden
      style={{ fontFamily: withShippedFont(fontFamily), fontSize, lineHeight: 1.4 }}
      className="h-21 shrink-0 overflow-hidden rounded-md border border-border bg-background p-3 text-foreground"
    >
      {prompt}systemctl is-active nginx{'\n'}
      <span className="text-(--terminal-yellow)">active</span>
      {'\n'}
      {prompt}
      <span className={cursorLooks[cursorStyle]}> </span>
    </pre>
  )
}
