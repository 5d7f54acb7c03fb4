import { Tabs } from 'radix-ui'
import { Suspense, useRef } from 'react'

import { classes } from '@/ui/classes'
import { DialogClose, DialogTitle, DialogWindow } from '@/ui/dialog'
import { ErrorLine } from '@/ui/error-line'
import { newsLook, placeLook } from '@/ui/surface'
import { useInSight } from '@/ui/use-in-sight'

import { closeSettings, useSettingsDialog, type SectionName } from './dialog-store'
import type { SettingsSection } from './section'

/** A change applies and is saved at once: there is nothing to confirm here. */
export function SettingsDialog({ sections }: { sections: SettingsSection[] }) {
  const { open, section, unsaved } = useSettingsDialog()
  const shown = [section, 'account'].map(name => sections.find(known => known.name === name)).find(Boolean)
  const { name, label, page: Page } = shown ?? sections[0]!
  return (
    <DialogWindow
      open={open}
      onOpenChange={open => !open && closeSettings()}
      aria-describedby={undefined}
      className="h-134 w-220"
    >
      <Tabs.Root
        orientation="vertical"
        value={name}
        onValueChange={section => useSettingsDialog.setState({ section: section as SectionName })}
        className="flex min-w-0 grow"
      >
        <div className="flex w-48 shrink-0 flex-col gap-3 border-r border-border px-2 py-5">
          <div className="px-3">
            <DialogTitle>Settings</DialogTitle>
          </div>
          <Tabs.List
            aria-label="Settings"
            className="flex min-h-0 scroll-py-2 flex-col gap-1 overflow-y-auto p-1"
          >
            {sections.map(section => (
              <SectionTab key={section.name} {...section} isActive={section.name === name} />
            ))}
          </Tabs.List>
        </div>
        <Tabs.Content
          key={name}
          value={name}
          tabIndex={-1}
          className="flex min-w-0 grow flex-col outline-none"
        >
          <header className="flex items-start justify-between px-6 pt-5 pb-3">
            <h2 className="text-lg font-semibold">{label}</h2>
            <DialogClose />
          </header>
          <div className="flex min-h-0 grow flex-col gap-6 overflow-y-auto px-6 pt-1 pb-6">
            <Suspense>
              <Page />
            </Suspense>
          </div>
          {unsaved && (
            <footer className="border-t border-border px-6 py-3">
              <ErrorLine>Could not save the setting. It applies until you quit velith. {unsaved}</ErrorLine>
            </footer>
          )}
        </Tabs.Content>
      </Tabs.Root>
    </DialogWindow>
  )
}

function SectionTab({
  name,
  label,
  icon: Icon,
  useHasNews,
  isActive,
}: SettingsSection & { isActive: boolean }) {
  const hasNews = useHasNews?.()
  const tab = useRef<HTMLButtonElement>(null)
  useInSight(tab, isActive)
  return (
    <Tabs.Trigger
      ref={tab}
      value={name}
      aria-description={hasNews ? 'Unread' : undefined}
      className={placeLook}
    >
      <Icon size={16} className="shrink-0" aria-hidden />
      <span className="whitespace-nowrap">{label}</span>
      {hasNews && <span className={classes('-mx-1', newsLook)} />}
    </Tabs.Trigger>
  )
}
