import { Check } from 'lucide-react'
import { RadioGroup } from 'radix-ui'

import { classes } from '@/ui/classes'
import { useMedia } from '@/ui/use-media'
import { houseThemes, palettes, type ThemeId, type ThemePalette } from '@/ui/themes'

import { Group } from './section'
import { setTheme, useSettingsStore } from './settings-store'

const groups = [
  {
    title: 'velith',
    themes: [
      ...houseThemes,
      { id: 'system', label: 'System', description: 'Matches your device appearance automatically.' },
    ],
  },
  { title: 'Dark themes', themes: palettes.filter(({ scheme }) => scheme === 'dark') },
  { title: 'Light themes', themes: palettes.filter(({ scheme }) => scheme === 'light') },
]

export function Appearance() {
  const theme = useSettingsStore(({ theme }) => theme)
  return (
    <RadioGroup.Root
      aria-label="Theme"
      value={theme}
      onValueChange={theme => setTheme(theme as ThemeId)}
      className="flex flex-col gap-6"
    >
      {groups.map(({ title, themes }) => (
        <Group key={title} title={title}>
          <div className="grid grid-cols-3 gap-3">
            {themes.map(theme => (
              <ThemeCard key={theme.id} {...theme} />
            ))}
          </div>
        </Group>
      ))}
    </RadioGroup.Root>
  )
}

const samples = [
  'bg-(--terminal-red)',
  'bg-(--terminal-green)',
  'bg-(--terminal-yellow)',
  'bg-(--terminal-blue)',
]

/** Shows a theme in that theme's own colours. */
function ThemeCard({ id, label, description }: Pick<ThemePalette, 'id' | 'label' | 'description'>) {
  const preferred = useMedia('(prefers-color-scheme: dark)') ? 'dark' : 'light'
  return (
    <RadioGroup.Item
      value={id}
      aria-label={label}
      aria-description={description}
      className={classes(
        id === 'system' ? preferred : id,
        'group flex flex-col gap-1 rounded-md border border-border bg-background p-3 text-left text-foreground data-[state=checked]:border-foreground',
      )}
    >
      <span className="flex h-3.5 w-full items-center gap-1">
        {['bg-primary', ...samples].map(colour => (
          <span key={colour} className={classes('size-2.5 rounded-full', colour)} />
        ))}
        <RadioGroup.Indicator className="ml-auto">
          <Check size={14} aria-hidden />
        </RadioGroup.Indicator>
      </span>
      <span className="mt-1 font-medium">{label}</span>
      <span className="text-xs text-muted-foreground">{description}</span>
    </RadioGroup.Item>
  )
}
