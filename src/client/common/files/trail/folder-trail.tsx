/*
 * Draws the trail of a folder from the crumbs that `pathCrumbs` makes out of the path, the home
 * folder and the known volumes. One set of crumbs and one icon feed two layouts: a `FoldingTrail`
 * on one line, whose parts can have context menus, and a wrapping one made of plain text. Neither
 * layout works out paths itself, so names and menus follow the crumbs.
 */
import { createElement, type ReactNode } from 'react'
import { api } from '../../base/bridge-api.ts'
import { cn } from '../../../kit/tools/cn.ts'
import { SystemFolderIcon } from '../../../kit/icons/folder-glyph.tsx'
import { ContextMenu, ContextMenuTrigger } from '../../../kit/ui/context-menu.tsx'
import { FoldingTrail } from '../../tabs/folding-trail/folding-trail.tsx'
import { pathCrumbs, type Crumb, type Volume } from './crumbs.ts'
import { FolderPartMenu } from './folder-part-menu.tsx'
import { PathSeparator } from './path-separator.tsx'
import { placeIcon } from './place-icon.ts'
import { useVolumesAround } from './use-computer-volumes.ts'

type FolderTrailProps = {
  className?: string
  /** The last part also gets the folder's menu. */
  lastHasMenu?: boolean
  /** Shows every part but the last in a muted colour. */
  muteParents?: boolean
  /** May start with "~". */
  path: string
  /** Wraps onto as many lines as needed. */
  wrap?: boolean
}

/** Shows where a folder is, with the names that the person knows. */
export function FolderTrail({ className, lastHasMenu = false, muteParents = false, path, wrap = false }: FolderTrailProps) {
  // May be undefined, in which case `pathCrumbs` falls back to the path's own names and the trail
  // changes once the volumes are there.
  const volumes = useVolumesAround(path)
  const crumbs = pathCrumbs(path, { home: api?.homeDir, volumes })
  // The icon belongs to the folder that is shown, which is the last crumb, although the wrapping
  // layout draws it before the first. Crumbs of a path that isn't on this computer have no path
  // and so get no icon.
  const mark = placeMark(crumbs.at(-1)?.path, volumes)
  // The wrapping layout has no menus and no muted parts, so `lastHasMenu` and `muteParents` have
  // no effect with `wrap`.
  if (wrap) return <WrappingTrail className={className} crumbs={crumbs} mark={mark} />
  const last = crumbs.length - 1
  return (
    <FoldingTrail
      className={className}
      labels={crumbs.map(({ label }) => label)}
      marks={[mark]}
      foldMark={<SystemFolderIcon className="size-3.5" />}
      separator={<PathSeparator className="mx-1.5" />}
      trail={path}
      wrapPart={(content, index) => (
        <PartMenu crumb={crumbs[index]} hasMenu={index < last || lastHasMenu}>
          <span className={cn('flex', muteParents && index < last && 'text-muted-foreground')}>{content}</span>
        </PartMenu>
      )}
    />
  )
}

/**
 * The component is chosen at run time and held in a lowercase variable, which JSX would read as
 * the name of an HTML tag. That is why it calls `createElement`.
 */
function placeMark(path: string | undefined, volumes: readonly Volume[] | undefined): ReactNode {
  const icon = path === undefined ? undefined : placeIcon(path, volumes)
  return icon && createElement(icon, { absoluteStrokeWidth: true, size: 14, strokeWidth: 1.5 })
}

/**
 * A part without a path stays plain even if `hasMenu` is true, because both opening and copying
 * need a folder of this computer.
 */
function PartMenu({ children, crumb: { label, path }, hasMenu }: { children: ReactNode; crumb: Crumb; hasMenu: boolean }) {
  if (!hasMenu || path === undefined) return children
  return (
    <ContextMenu>
      <ContextMenuTrigger className="flex">{children}</ContextMenuTrigger>
      <FolderPartMenu hostPath={path} name={label} />
    </ContextMenu>
  )
}

/** Breaks between parts and, within a long name, at natural points. */
const WrappingTrail = ({ className, crumbs, mark }: { className?: string; crumbs: readonly Crumb[]; mark: ReactNode }) => (
  <span className={className}>
    {crumbs.map(({ label, path }, index) => {
      // The lookbehind splits after a space, hyphen, underscore or dot and keeps that character:
      // "Tour 2027" becomes "Tour " and "2027". The first piece shares an unbreakable span with
      // the separator or icon before it, so neither is left alone at the end of a line. Each
      // further piece follows a `wbr`, where the line may break.
      const [first, ...rest] = label.split(/(?<=[ \-_.])/)
      return (
        <span key={path ?? index}>
          {index > 0 && <wbr />}
          <span className="whitespace-nowrap">
            {index > 0 ? (
              <PathSeparator className="mx-1" />
            ) : (
              mark && (
                <span aria-hidden className="mr-1 inline-block size-3.5 translate-y-[0.15em] *:size-full">
                  {mark}
                </span>
              )
            )}
            {first}
          </span>
          {rest.map((piece, at) => (
            <span key={at}>
              <wbr />
              {piece}
            </span>
          ))}
        </span>
      )
    })}
  </span>
)
