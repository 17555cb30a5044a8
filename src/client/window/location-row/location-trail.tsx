/*
 * Turns the location of a file or folder into crumbs and draws them as a trail that can fold.
 * Labels, marks and wrapped parts are matched by index, so all three have to follow the order of
 * the same `crumbs` array. `TrailPart` then decides for each crumb whether it can be clicked and
 * whether it has a context menu.
 */
import { createElement, type ReactNode } from 'react'
import { api } from '../../common/base/bridge-api.ts'
import { usePlaceMenuProps } from '../../common/files/folders/use-place-menu-props.ts'
import { locationCrumbs, type Crumb } from '../../common/files/trail/crumbs.ts'
import { PathSeparator } from '../../common/files/trail/path-separator.tsx'
import { placeIcon } from '../../common/files/trail/place-icon.ts'
import { useVolumesAround } from '../../common/files/trail/use-computer-volumes.ts'
import { PlaceMenu } from '../../features/files/menus/place-menu.tsx'
import { SystemFolderIcon } from '../../kit/icons/folder-glyph.tsx'
import { ContextMenu, ContextMenuTrigger } from '../../kit/ui/context-menu.tsx'
import { locationItemMark } from '../../features/browser/address-field/location-marks.tsx'
import { FoldingTrail } from '../../common/tabs/folding-trail/folding-trail.tsx'
import { useCrumbClicks } from '../../common/tabs/folding-trail/use-crumb-clicks.ts'
import type { TabLocation } from '../../common/tabs/tab-surface.ts'

type LocationTrailProps = {
  /**
   * Callers have to check the location's `kind` first. The narrowed type is what lets the code
   * below read `location.path` directly.
   */
  location: Extract<TabLocation, { kind: 'file' | 'folder' }>
  /** Takes the tab to an address. */
  onVisit: (href: string) => void
}

/** The path to a tab's folder or file. Each folder in it is a link. */
export function LocationTrail({ location, onVisit }: LocationTrailProps) {
  const volumes = useVolumesAround(location.path)
  // `api` may be absent, and then the crumbs are made without a home folder.
  const crumbs = locationCrumbs(location, { home: api?.homeDir, volumes })
  // The first crumb only decides whether there is an icon. The icon itself is chosen by the full
  // path. An empty trail gets none.
  const icon = crumbs[0]?.path === undefined ? undefined : placeIcon(location.path, volumes)
  // With three crumbs this gives false, false and the location's own mark. A lone crumb gets
  // false, because index 0 fails the first test.
  const marks: ReactNode[] = crumbs.map((_, index) => index > 0 && index === crumbs.length - 1 && locationItemMark(location))
  // The place's icon takes the first slot. `createElement` is needed since JSX would read a
  // lowercase `icon` as the name of an HTML tag.
  if (icon) marks[0] = createElement(icon, { absoluteStrokeWidth: true, size: 14, strokeWidth: 1.5 })
  return (
    <FoldingTrail
      className="text-sm"
      foldMark={<SystemFolderIcon className="size-3.5" />}
      labelClassName={(index) => {
        // Folders before the last one are muted, so that the current place stands out.
        if (index < crumbs.length - 1) return 'px-1 text-soft-foreground'
        return location.kind === 'folder' && location.picked !== undefined
          ? 'rounded-sm bg-secondary px-1.5 font-medium'
          : 'px-1 font-medium'
      }}
      labels={crumbs.map(({ label }) => label)}
      marks={marks}
      separator={<PathSeparator className="mx-0.5" />}
      trail={location.path}
      wrapPart={(content, index) => (
        <TrailPart
          crumb={crumbs[index]}
          kind={location.kind === 'file' && index === crumbs.length - 1 ? 'file' : 'folder'}
          onVisit={onVisit}
        >
          {content}
        </TrailPart>
      )}
    />
  )
}

/**
 * `kind` comes from the caller because a crumb by its position alone doesn't say whether it is the
 * file at the end of the trail.
 */
type TrailPartProps = Pick<LocationTrailProps, 'onVisit'> & { children: ReactNode; crumb: Crumb; kind: 'file' | 'folder' }

function TrailPart({ children, crumb: { label, path, to }, kind, onVisit }: TrailPartProps) {
  // Both hooks have to run before the early return below, so that their order is the same in every
  // render.
  const clicksOf = useCrumbClicks(onVisit)
  const placeMenuProps = usePlaceMenuProps()
  // A crumb's address and its path are tested separately: `to` makes it a button, `path` gives it
  // a menu. A file's button leaves out `data-drop-folder`, so it isn't marked as a folder to drop
  // into.
  const part = to ? (
    <button
      className="flex rounded-sm py-0.5 inset-ring-ring hover:bg-accent data-drop-target:inset-ring-2 data-popup-open:bg-accent"
      data-drop-folder={kind === 'folder' ? path : undefined}
      type="button"
      {...clicksOf(to.href)}
    >
      {children}
    </button>
  ) : (
    <span className="flex py-0.5">{children}</span>
  )
  // The place menu is built from a path, so a crumb without one is returned bare.
  if (path === undefined) return part
  return (
    <ContextMenu>
      <ContextMenuTrigger asChild>{part}</ContextMenuTrigger>
      <PlaceMenu name={label} {...placeMenuProps(path, kind)} />
    </ContextMenu>
  )
}
