import { Folder as FolderIcon, Settings } from 'lucide-react'
import { Toolbar } from 'radix-ui'
import type { ComponentProps, ReactElement } from 'react'
import { Link, useLocation } from 'react-router'

import { AccountMenu } from '@/features/account/account-menu'
import { useFolderTarget } from '@/features/hosts/moving'
import { inOrder } from '@/features/hosts/search'
import { openFolder, useHosts } from '@/features/hosts/store'
import { useSessionStore } from '@/features/session/store'
import { openSettingsAt } from '@/features/settings/dialog-store'
import { useKeys } from '@/features/settings/shortcut-store'
import { classes } from '@/ui/classes'
import { CutText } from '@/ui/cut-text'
import { placeLook } from '@/ui/surface'
import { Tooltip } from '@/ui/tooltip'
import { dropLook } from '@/ui/use-drop-target'

import { homePath, useAreas } from './areas'

/** The areas of the window; as a rail it has their icons alone. */
export function Sidebar({ isRail }: { isRail: boolean }) {
  const areas = useAreas()
  const settingsKeys = useKeys('settings')
  const { pathname } = useLocation()
  // While a terminal shows, no page does.
  const isPageShown = useSessionStore(store => ['page', undefined].includes(store.getActiveTab()?.type))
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
        {areas.map(({ path, label, icon: Icon }) => {
          const place = {
            to: path,
            label,
            icon: <Icon size={16} />,
            isRail,
            isCurrent: isPageShown && pathname === path,
          }
          return path === homePath ? <HostPlaces key={path} {...place} /> : <Place key={path} {...place} />
        })}
        <div className="grow" />
        <Named label="Settings" shortcut={settingsKeys} isRail={isRail}>
          <Toolbar.Button aria-label="Settings" className={placeLook} onClick={() => openSettingsAt()}>
            <Settings size={16} className="shrink-0" aria-hidden />
            {!isRail && <span className="truncate">Settings</span>}
          </Toolbar.Button>
        </Named>
        <AccountMenu isRail={isRail} />
      </nav>
    </Toolbar.Root>
  )
}

type PlaceProps = ComponentProps<typeof Link> & {
  label: string
  icon: ReactElement
  isRail: boolean
  isCurrent: boolean
}

function Place({ label, icon, isRail, isCurrent, className, ...link }: PlaceProps) {
  return (
    <Named label={label} isRail={isRail}>
      <Toolbar.Link asChild>
        <Link
          {...link}
          draggable={false}
          aria-label={label}
          aria-current={isCurrent && 'page'}
          className={classes(placeLook, className)}
        >
          <span className="shrink-0" aria-hidden>
            {icon}
          </span>
          {!isRail && <CutText>{label}</CutText>}
        </Link>
      </Toolbar.Link>
    </Named>
  )
}

/** The hosts, and below them the favourite folders. */
function HostPlaces(all: PlaceProps) {
  const folders = useHosts(state => state.folders)
  const openId = useHosts(state => state.openFolderId)
  const favourites = inOrder([...folders.values()].filter(({ favorite }) => favorite))
  return (
    <>
      <FolderPlace
        {...all}
        folderId={null}
        isCurrent={all.isCurrent && !favourites.some(({ id }) => id === openId)}
      />
      {favourites.map(({ id, name }) => (
        <FolderPlace
          {...all}
          key={id}
          folderId={id}
          label={name}
          icon={all.isRail ? <Initial name={name} /> : <FolderIcon size={16} />}
          isCurrent={all.isCurrent && id === openId}
          className={all.isRail ? undefined : 'pl-7'}
        />
      ))}
    </>
  )
}

function FolderPlace({ folderId, className, ...place }: PlaceProps & { folderId: string | null }) {
  return (
    <Place
      {...place}
      {...useFolderTarget(folderId)}
      className={classes(className, dropLook)}
      onClick={() => openFolder(folderId)}
    />
  )
}

/** On the rail all folders would look the same. */
const Initial = ({ name }: { name: string }) => (
  <span className="grid size-4 place-content-center rounded-[4px] border border-current text-[10px] font-semibold uppercase">
    {[...name][0]}
  </span>
)

/** On the rail a tooltip says what the icon stands for. */
const Named = ({
  label,
  shortcut,
  isRail,
  children,
}: {
  label: string
  shortcut?: string
  isRail: boolean
  children: ReactElement
}) => (
  <Tooltip text={label} shortcut={shortcut} side="right" showsIf={() => isRail}>
    {children}
  </Tooltip>
)
