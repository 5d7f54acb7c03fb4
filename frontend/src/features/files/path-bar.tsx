import { ArrowLeft, ArrowRight, ArrowUp, ChevronDown, Download, HardDrive, House } from 'lucide-react'
import { useLayoutEffect, useState, type RefObject } from 'react'
import { useStore } from 'zustand'

import { callCommand, holdKeys, mayCall } from '@/bridge'
import { IconButton } from '@/ui/button'
import { classes } from '@/ui/classes'
import { TextInput } from '@/ui/field'
import { Menu } from '@/ui/menu'
import { reportFailure } from '@/ui/notices'

import type { Browser } from './browser'
import { useDrag } from './drag'
import { parentOf, typedPath } from '../sftp/paths'

/** Where the pane is, and the ways to other folders. Each of them hands the keyboard back to the list. */
export function PathBar({
  browser,
  field,
  focusList,
}: {
  browser: Browser
  field: RefObject<HTMLInputElement | null>
  focusList: () => void
}) {
  const { side, path, back, forward } = useStore(browser)
  const [typed, setTyped] = useState<string>()
  const parent = path && parentOf(path) !== path ? parentOf(path) : undefined
  const isDropTarget = useDrag(
    ({ target }) => parent !== undefined && target?.browser === browser && target.folder === parent,
  )

  // Of a long path the field shows the end, which says most.
  useLayoutEffect(() => {
    const input = field.current!
    if (typed === undefined) input.scrollLeft = input.scrollWidth
  }, [path, typed])

  const andFocus = (action: () => void) => () => {
    focusList()
    action()
  }
  const goTo = (place: Promise<string>) =>
    void holdKeys(place.then(path => browser.go(path))).catch(reportFailure('Could not open the folder'))

  return (
    <div className="flex shrink-0 items-center px-1 pb-2">
      <IconButton
        label="Go back"
        shortcut="Alt+Left"
        icon={ArrowLeft}
        disabled={back.length === 0}
        onClick={andFocus(browser.goBack)}
      />
      <IconButton
        label="Go forward"
        shortcut="Alt+Right"
        icon={ArrowRight}
        disabled={forward.length === 0}
        onClick={andFocus(browser.goForward)}
      />
      <IconButton
        label="Go up"
        shortcut="Alt+Up"
        icon={ArrowUp}
        disabled={!parent}
        data-drop-folder={parent}
        className={classes(isDropTarget && 'outline-2 -outline-offset-2 outline-primary')}
        onClick={andFocus(browser.goUp)}
      />
      <div className="relative mr-2 ml-1 min-w-0 grow">
        <TextInput
          ref={field}
          aria-label={`Path on ${side.name}`}
          className="pr-8 font-mono text-sm"
          value={typed ?? path}
          onChange={event => setTyped(event.target.value)}
          onBlur={() => setTyped(undefined)}
          onKeyDown={({ key }) => {
            if (key === 'Enter' && typed) goTo(side.home().then(home => typedPath(typed, path, home)))
            if (key === 'Enter' || key === 'Escape') focusList()
          }}
        />
        <Menu
          trigger={<IconButton label="Places" icon={ChevronDown} className="absolute top-0 right-0" />}
          onClosed={focusList}
          entries={[
            { label: 'Home', icon: House, onSelect: () => goTo(side.home()) },
            !side.sessionId &&
              mayCall('local_get_downloads_dir') && {
                label: 'Downloads',
                icon: Download,
                onSelect: () => goTo(callCommand('local_get_downloads_dir')),
              },
            { label: '/', icon: HardDrive, onSelect: () => void browser.go('/') },
          ]}
        />
      </div>
    </div>
  )
}
