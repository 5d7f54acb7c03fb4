import { Folder as FolderIcon, Settings, UserCog, UserRound, Users } from 'lucide-react'
import { Toolbar } from 'radix-ui'
import type { ComponentProps, ReactElement } from 'react'
import { Link, useLocation } from 'react-router'

import { AccountMenu } from './account/account-menu'
import { otherVaults, whyNotInto, whyNotOutOf, type Vault } from '@/features/copying/rights'
import { askToCopy } from '@/features/copying/store'
import { useDragged, useFolderTarget } from '@/features/hosts/moving'
import { inOrder } from '@/features/hosts/search'
import { openFolder, useHosts } from '@/features/hosts/store'
import { useSessionStore } from '@/features/session/store'
import { openSettingsAt } from '@/features/settings/dialog-store'
import { useKeys } from '@/features/settings/shortcut-store'
import { classes } from '@/ui/classes'
import { CutText } from '@/ui/cut-text'
import { keepsFocus } from '@/ui/focus'
import { newsLook, placeLook } from '@/ui/surface'
import { Tooltip } from '@/ui/tooltip'
import { dropLook, useDropTarget } from '@/ui/use-drop-target'

import { homePath, useAreas } from './areas'
import { TeamSwitch } from './teams/team-switch'
import { useCurrentVault, useTeamStore, vaultName } from '@/features/account/team-store'
import { useFoldersOf } from '@/features/hosts/of-vault'

/** The areas of the window; as a rail it has their icons alone. */
export function Sidebar({ isRail }: { isRail: boolean }) {
  const areas = useAreas()
  const { teamId } = useCurrentVault()
  const settingsKeys = useKeys('settings')
  const { pathname } = useLocation()
  // While a tab such as a terminal is active, no page shows, so no area is marked as the current one.
  const isPageShown = useSessionStore(store => ['page', undefined].includes(store.getActiveTab()?.type))
  const teamSettings = teamId && `/teams/${teamId}`
  const area = pathname.startsWith('/teams/') && pathname !== teamSettings ? '/teams' : pathname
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
        <TeamSwitch isRail={isRail} />
        <VaultTargets isRail={isRail} />
        {areas.map(({ path, label, icon: Icon, useHasNews }) => {
          const place = {
            useHasNews,
            to: path,
            label,
            icon: <Icon size={16} />,
            isRail,
            isCurrent: isPageShown && area === path,
          }
          return path === homePath ? <HostPlaces key={path} {...place} /> : <Place key={path} {...place} />
        })}
        {teamSettings && (
          <Place
            to={teamSettings}
            label="Team settings"
            icon={<UserCog size={16} />}
            isRail={isRail}
            isCurrent={isPageShown && area === teamSettings}
          />
        )}
        <div className="grow" />
        <Named label="Settings" shortcut={settingsKeys} isRail={isRail}>
          <Toolbar.Button
            {...keepsFocus}
            aria-label="Settings"
            className={placeLook}
            onClick={() => openSettingsAt()}
          >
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
  useHasNews?: () => boolean
}

function Place({ label, icon, isRail, isCurrent, useHasNews, className, ...link }: PlaceProps) {
  const hasNews = useHasNews?.()
  return (
    <Named label={label} isRail={isRail}>
      <Toolbar.Link asChild>
        <Link
          {...link}
          draggable={false}
          aria-label={label}
          aria-description={hasNews ? 'Invitations' : undefined}
          aria-current={isCurrent && 'page'}
          className={classes(placeLook, className)}
        >
          <span className="relative shrink-0" aria-hidden>
            {icon}
            {hasNews && isRail && <span className={classes(newsLook, 'absolute -top-1 -right-1')} />}
          </span>
          {!isRail && <CutText>{label}</CutText>}
          {hasNews && !isRail && <span className={newsLook} />}
        </Link>
      </Toolbar.Link>
    </Named>
  )
}

/** While rows are dragged, the other vaults that may take them. */
function VaultTargets({ isRail }: { isRail: boolean }) {
  const isDragging = useDragged(({ ids }) => ids.length > 0)
  const { teamId } = useCurrentVault()
  if (!isDragging || whyNotOutOf(teamId, false)) return null
  return otherVaults(teamId)
    .filter(vault => !whyNotInto(vault))
    .map(vault => <VaultTarget key={vault} vault={vault} isRail={isRail} />)
}

function VaultTarget({ vault, isRail }: { vault: Vault; isRail: boolean }) {
  const name = vaultName(vault)
  const target = useDropTarget(
    () => true,
    () =>
      askToCopy({ from: useTeamStore.getState().currentTeamId, to: vault, ids: useDragged.getState().ids }),
  )
  return (
    <div {...target} aria-label={name} className={classes(placeLook, dropLook, !isRail && 'pl-7')}>
      {isRail ? (
        <Initial name={name} />
      ) : vault ? (
        <Users size={16} aria-hidden />
      ) : (
        <UserRound size={16} aria-hidden />
      )}
      {!isRail && <CutText>{name}</CutText>}
    </div>
  )
}

/** The hosts, and below them the favourite folders. */
function HostPlaces(all: PlaceProps) {
  const folders = useFoldersOf(useCurrentVault().teamId)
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

/** Stands for a folder on the rail, where all folder icons would look the same. */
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
