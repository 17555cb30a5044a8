import { Activity, ListChecks, ListTree, MessageCircle, Puzzle, Search } from 'lucide-react'
import { useContext, type ReactNode } from 'react'
import { expandHomePath } from '@tesselwick/shared/expand-home-path.ts'
import { useFileDrag } from '../../../../lib/file-drag/file-drag.ts'
import { api } from '../../../../lib/bridge-api.ts'
import { FileMark } from '../../../file-visuals/file-mark.tsx'
import { SystemFolderIcon } from '../../../icons/folder-glyph.tsx'
import { ToolbarTooltip } from '../../../ui/toolbar-tooltip.tsx'
import { PLACES } from '../../app-rail.tsx'
import { AppIcon } from '../../apps/app-icon.tsx'
import { PlaceIcon } from '../../place-icon.tsx'
import { ShellContext } from '../../shell/shell-context.ts'
import type { Place } from '../../tab-model/places.ts'
import type { TabLocation } from '../../tab-surface.ts'
import { openInAppTargetOf } from './location-words.ts'

/** What a place is drawn with before its name. A page has its site's icon, which its own row draws. */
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

/** The mark beside the name of a place that is one of several. */
export function locationItemMark(location: TabLocation): ReactNode {
  if (location.kind === 'folder') {
    if (location.picked !== undefined) return <ListTree />
    if (location.path === 'computer:') return null
  }
  return <LocationMark location={location} />
}

/** A file's or folder's mark drags it out of the window, to the desktop or into another program. */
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

/** The rail's mark of a place. In the window it leads there, as the rail does. */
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
