import { Settings } from 'lucide-react'
import { Toolbar } from 'radix-ui'
import type { ReactElement } from 'react'
import { NavLink } from 'react-router'

import { AccountMenu } from '@/features/account/account-menu'
import { useSessionStore } from '@/features/session/store'
import { openSettingsAt } from '@/features/settings/dialog-store'
import { useKeys } from '@/features/settings/shortcut-store'
import { classes } from '@/ui/classes'
import { placeLook } from '@/ui/surface'
import { Tooltip } from '@/ui/tooltip'

import { areas } from './areas'

/** The areas of the window; as a rail it has their icons alone. */
export function Sidebar({ isRail }: { isRail: boolean }) {
  const settingsKeys = useKeys('settings')
  // While a terminal shows, no page does.
  const isPageShown = useSessionStore(store => ['page', undefined].includes(store.getActiveTab()?.type))
  const named = (label: string, place: ReactElement, shortcut?: string) =>
    isRail ? (
      <Tooltip key={label} text={label} shortcut={shortcut} side="right">
        {place}
      </Tooltip>
    ) : (
      place
    )
  const look = classes(placeLook, isRail && 'w-10')
  return (
    <Toolbar.Root
      asChild
      orientation="vertical"
      className={classes(
        'flex shrink-0 flex-col gap-1 overflow-x-hidden overflow-y-auto border-r border-sidebar-border bg-sidebar p-2 text-sidebar-foreground',
        isRail ? 'w-14' : 'w-54',
      )}
    >
      <nav role="navigation" aria-label="Areas">
        {areas.map(({ path, label, icon: Icon }) =>
          named(
            label,
            <Toolbar.Link key={path} asChild>
              <NavLink
                to={path}
                aria-label={label}
                aria-current={isPageShown ? 'page' : 'false'}
                className={look}
              >
                <Icon size={16} className="shrink-0" aria-hidden />
                {!isRail && <span className="truncate">{label}</span>}
              </NavLink>
            </Toolbar.Link>,
          ),
        )}
        <div className="grow" />
        {named(
          'Settings',
          <Toolbar.Button aria-label="Settings" className={look} onClick={() => openSettingsAt()}>
            <Settings size={16} className="shrink-0" aria-hidden />
            {!isRail && <span className="truncate">Settings</span>}
          </Toolbar.Button>,
          settingsKeys,
        )}
        <AccountMenu isRail={isRail} />
      </nav>
    </Toolbar.Root>
  )
}
