import { Activity, ListChecks, ListTree, MessageCircle, Puzzle, Search } from 'lucide-react'
import { useContext, type ReactNode } from 'react'
import { expandHomePath } from '@tesselwick/shared/expand-home-path.ts'
import { useFileDrag } from '../../../common/files/drag/file-drag.ts'
import { api } from '../../../common/base/bridge-api.ts'
import { FileMark } from '../../../common/file-visuals/file-mark.tsx'
import { SystemFolderIcon } from '../../../kit/icons/folder-glyph.tsx'
import { ToolbarTooltip } from '../../../kit/ui/toolbar-tooltip.tsx'
import { PLACES } from '../../../common/screen-names/place-icon.tsx'
import { AppIcon } from '../../apps/app-icon.tsx'
import { PlaceIcon } from '../../../common/screen-names/place-icon.tsx'
import { ShellContext } from '../../../common/tabs/shell-context.ts'
import type { Place } from '../../../common/screen-names/places.ts'
import type { TabLocation } from '../../../common/tabs/tab-surface.ts'
import { openInAppTargetOf } from './location-words.ts'

/** The icon before a place's name. A web page is missing here, because its own row draws the site's icon. */
export function locationMark(location: TabLocation): ReactNode {
  switch (location.kind) {
    case 'app':
      return <AppIcon icon={location.icon} name={location.name} site={location.site} size="sm" />
    case 'apps':
      return <PlaceIcon place="apps" />
    case 'chat':
      return <MessageCircle />
    case 'file':
      return <FileMark hostPath={location.hostPath && expandHomePath(location.hostPath, api?.homeDir)} name={location.name} />
    case 'folder':
      return <SystemFolderIcon className="size-4" />
    case 'newTab':
      return <Search />
    case 'page':
      return null
    case 'screen':
      return location.screen === 'activity' ? <Activity /> : <Puzzle />
    case 'task':
      return <ListChecks />
  }
}

/** The icon beside the name of an item within a place. */
export function locationItemMark(location: TabLocation): ReactNode {
  if (location.kind === 'folder') {
    if (location.picked !== undefined) return <ListTree />
    if (location.path === 'computer:') return null
  }
  return <LocationMark location={location} />
}

/** The icon of a file or folder. It can be dragged out of the window, to the desktop or into another program. */
function LocationMark({ location }: { location: TabLocation }) {
  const target = openInAppTargetOf(location)
  const hostPath = target && 'hostPath' in target ? expandHomePath(target.hostPath, api?.homeDir) : undefined
  const drag = useFileDrag(hostPath === undefined ? undefined : { hostPath, ...(location.kind === 'folder' && { folders: [hostPath] }) })
  return (
    <span className="flex" {...drag}>
      {locationMark(location)}
    </span>
  )
}

/** The icon that a place has on the rail. In the window, clicking it also opens the place. */
export function SectionMark({ place }: { place: Place }) {
  const shell = useContext(ShellContext)
  const name = PLACES.find(({ id }) => id === place)!.label
  const mark = <PlaceIcon className="size-4 text-muted-foreground" place={place} />
  if (!shell) return <span className="grid size-6 place-items-center">{mark}</span>
  return (
    <ToolbarTooltip label={name}>
      <button
        className="grid size-6 flex-none place-items-center rounded-sm hover:bg-accent"
        onClick={() => shell.goToPlace(place)}
        type="button"
      >
        {mark}
      </button>
    </ToolbarTooltip>
  )
}
