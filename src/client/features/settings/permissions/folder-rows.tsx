/*
 * Draws the rows of the permission lists: standard places, folders with a level of their own, and
 * entries that can't be changed. They all build on `PermissionRow`, which lays out the icon, the
 * name, a line of detail, notes and a control at the end. The rows keep no state. Levels and the
 * findings about blocked, lost or silent folders come in as props, and choices go out through
 * callbacks, so the owner of the list makes the actual changes.
 */
import type { Level, PermissionSettings, PlaceId } from '@tesselwick/workspace/lib/agent-tools/permissions.ts'
import { House, type LucideIcon } from 'lucide-react'
import type { MouseEvent, ReactNode } from 'react'
import { nameOf } from '../../../../shared/host-path.ts'
import { cn } from '../../../kit/tools/cn.ts'
import { rpcClient } from '../../../common/base/rpc/client.ts'
import { FolderTrail } from '../../../common/files/trail/folder-trail.tsx'
import { SystemFolderIcon } from '../../../kit/icons/folder-glyph.tsx'
import { toast } from '../../../kit/ui/toast/index.ts'
import { handKeyboardOn } from '../hand-keyboard-on.ts'
import { settingAnchor } from '../../../common/settings/setting-anchor.ts'
import { BlockedByMacos } from './blocked-by-macos.tsx'
import { LevelSelect } from './level-select.tsx'
import { PLACE_WORDS } from './place-words.ts'

export type FolderRule = PermissionSettings['folders'][number]

type RowProps = {
  /**
   * Lets a link jump to the row, for example `place:documents`.
   */
  anchor?: string
  /** Set if the folder is inside the place above it. */
  isNested?: boolean
  mark: ReactNode
  name: ReactNode
  line?: ReactNode
  /**
   * Put below `line` without any styling, so a note brings its own.
   */
  note?: ReactNode
  onContextMenu?: (event: MouseEvent) => void
  children: ReactNode
}

/** A row in a list of permissions, which says what the agent may do with something. */
export const PermissionRow = ({ anchor, children, isNested = false, line, mark, name, note, onContextMenu }: RowProps) => (
  <div
    className={cn('flex min-h-12 flex-wrap items-center gap-x-3 gap-y-1.5 px-3.5 py-2', isNested && 'pl-12')}
    data-slot="permission-row"
    onContextMenu={onContextMenu}
    ref={handKeyboardOn}
    {...(anchor !== undefined && settingAnchor(anchor))}
  >
    {mark}
    <div className="min-w-0 flex-1 basis-28 wrap-anywhere">
      <div className="font-medium">{name}</div>
      {line && <div className="text-xs text-muted-foreground">{line}</div>}
      {note}
    </div>
    {children}
  </div>
)

type PlaceRowProps = {
  /**
   * Whether macOS keeps the app out of the place. It is mentioned only at the level `allow`, since
   * at other levels the person hasn't fully opened the place anyway.
   */
  isBlocked: boolean
  /** What else is to be said about the place. */
  note?: ReactNode
  onSelect: (level: Level) => void
  /**
   * `output` is excluded by type, so a caller has to sort it out before making a row.
   */
  place: { id: Exclude<PlaceId, 'output'>; level: Level; paths: readonly string[] }
}

/** A standard folder of this operating system. */
export function PlaceRow({ isBlocked, note, onSelect, place: { id, level, paths } }: PlaceRowProps) {
  // If the words for a place include a `line`, it is shown instead of the path. Otherwise the
  // trail shows the first path only, even if the place has several.
  const { icon, line, name } = PLACE_WORDS[id]
  return (
    <PermissionRow
      anchor={`place:${id}`}
      line={line ?? <FolderTrail path={paths[0] ?? ''} wrap />}
      mark={<PlaceTile icon={icon} />}
      name={name}
      note={
        <>
          {level === 'allow' && isBlocked && <BlockedByMacos pane="FilesAndFolders" />}
          {note}
        </>
      }
    >
      <LevelSelect label={name} level={level} onSelect={onSelect} />
    </PermissionRow>
  )
}

type FolderRowProps = {
  folder: FolderRule
  /**
   * The folder with exactly this path gets the house icon instead of the folder icon.
   */
  home: string
  isBlocked: boolean
  /** What was closed there is gone, and wasn't found near its place. */
  isLost: boolean
  /**
   * The folder isn't at its path at the moment. `isLost` and `isSilent` say more and change the
   * note.
   */
  isMissing: boolean
  isNested: boolean
  /** The folder's disk doesn't answer. */
  isSilent: boolean
  note?: ReactNode
  /**
   * Called from the level menu as well as from the context menu.
   */
  onRemove: () => void
  onSelect: (level: Level) => void
}

/** A folder with an access level that the person has set. */
export function FolderRow({
  folder: { level, path },
  home,
  isBlocked,
  isLost,
  isMissing,
  isNested,
  isSilent,
  note,
  onRemove,
  onSelect,
}: FolderRowProps) {
  const name = nameOf(path)
  const isMacBlocking = level === 'allow' && isBlocked
  // At most one of these notes about the folder's state appears. A silent disk comes first,
  // because nothing can be said about its folders: with both `isLost` and `isSilent`, the row says
  // that the disk isn't answering. Then come lost, missing and finally blocked by macOS. The
  // caller's own `note` is added in every case.
  return (
    <PermissionRow
      isNested={isNested}
      line={<FolderTrail path={path} wrap />}
      mark={path === home ? <PlaceTile icon={House} /> : <FolderTile />}
      name={name}
      note={
        <>
          {isLost && !isSilent ? (
            <LostNote />
          ) : isMissing || isSilent ? (
            <AwayNote isSilent={isSilent} level={level} />
          ) : (
            isMacBlocking && <BlockedByMacos pane="FilesAndFolders" />
          )}
          {note}
        </>
      }
      onContextMenu={(event) => {
        // Keeps the browser's own context menu from opening beside the native one.
        event.preventDefault()
        void removeByMenu(onRemove)
      }}
    >
      <LevelSelect label={name} level={level} onRemove={onRemove} onSelect={onSelect} />
    </PermissionRow>
  )
}

/**
 * Exported because a place can lose a folder too, and its row then shows the same note.
 */
export const LostNote = () => (
  <p className="text-xs text-muted-foreground">
    The folder that was here can’t be found. If you moved it, choose it again with “Add folder…” and set its access.
  </p>
)

/**
 * The second sentence appears only at the level `never`, to say that the rule outlasts the
 * folder's absence.
 */
const AwayNote = ({ isSilent, level }: { isSilent: boolean; level: Level }) => (
  <p className="text-xs text-muted-foreground">
    {isSilent ? 'The disk or server with this folder isn’t answering.' : 'This folder isn’t there right now.'}
    {level === 'never' && ' If it comes back, it’s still closed.'}
  </p>
)

/** Uses a native menu, because rendering a separate menu for each of hundreds of rows would take long. */
async function removeByMenu(onRemove: () => void): Promise<void> {
  try {
    const { id } = await rpcClient.utils.showContextMenu.call({ items: [{ id: 'remove', label: 'Remove' }] })
    // Anything but this id counts as no choice and removes nothing.
    if (id === 'remove') onRemove()
  } catch (cause) {
    toast.error('Couldn’t show the menu', { cause })
  }
}

/**
 * The box has the same size as that of `PlaceTile`, so the names in a mixed list line up although
 * the icons differ in size.
 */
export const FolderTile = () => (
  <span className="grid size-7 shrink-0 place-items-center">
    <SystemFolderIcon className="size-5" />
  </span>
)

/**
 * `line` and `path` can be used alone or together. Together they are joined by a dot, as in “Each
 * chat has one of its own · ” followed by the trail.
 */
type FixedRowProps = { name: string; status: string; line?: string; mark?: ReactNode; path?: string }

/** A permission that can't be changed. */
export const FixedRow = ({ line, mark = <FolderTile />, name, path, status }: FixedRowProps) => (
  <PermissionRow
    line={
      <>
        {line}
        {line && path && ' · '}
        {path && <FolderTrail path={path} wrap />}
      </>
    }
    mark={mark}
    name={name}
  >
    <span className="shrink-0 text-muted-foreground">{status}</span>
  </PermissionRow>
)

/** The icon of a place, in the size of a folder's. */
export const PlaceTile = ({ icon: Icon }: { icon: LucideIcon }) => (
  <span aria-hidden className="grid size-7 shrink-0 place-items-center rounded-sm bg-muted text-muted-foreground">
    <Icon size={16} />
  </span>
)
