/*
 * Draws the sidebar of places from two hooks, one for the computer's places and one for the pinned
 * ones, as up to three sections. A shared row builder turns each place into a button whose
 * gestures open it in this tab, a new tab or a new window, inside a context menu if the place has
 * one. Recents and the computer have fixed root strings instead of folder paths, so they get
 * neither a menu nor a drop target. The current place comes in as `here` and a choice goes out
 * through `onPlace`, so no selection is kept here.
 */
import { useId, type ReactNode, type Ref } from 'react'
import { Clock, Cloud, Download, FileText, Film, HardDrive, House, Image, Laptop, Monitor, Music, type LucideIcon } from 'lucide-react'
import { joinHostPath, nameOf } from '../../../../../shared/host-path.ts'
import { osConventions } from '../../../../../shared/os-conventions.ts'
import { folderHref } from '../../../../../shared/screen-routes.ts'
import { openClickGestures } from '../../../../kit/tools/click-gestures.ts'
import { cn } from '../../../../kit/tools/cn.ts'
import { titleIfCut } from '../../../../kit/tools/title-if-cut.ts'
import { useComputerPlaces, usePinnedPlaces } from '../../../../common/files/folders/computer-places.ts'
import { ContextMenu, ContextMenuTrigger } from '../../../../kit/ui/context-menu.tsx'
import { useWindow } from '../../../../common/tabs/context.ts'
import type { FilesMenus } from '../contracts.ts'
import { COMPUTER, RECENTS } from '../host-paths.ts'
import { FileSystemFolderGlyph } from '../../../../common/file-visuals/folder-glyph.tsx'
import { outputFolderGlyphUrl } from '../../../../kit/icons/folder-glyph.tsx'

/**
 * `path` is a folder's path on this computer, or the root string of Recents or of the computer. It
 * is also what `onPlace` receives and what marks the current row.
 */
type Place = { kind: PlaceKind; name: string; path: string }
type PlacesColumnProps = {
  /** The path of the current folder, or the root if that isn't a folder. */
  here: string | undefined
  /** Opens a place in this tab. */
  onPlace: (root: string) => void
  /**
   * Called during rendering, once for each row that stands for a folder.
   */
  placeMenu: FilesMenus['placeMenu']
  className?: string
  ref?: Ref<HTMLElement>
}

/** The sidebar with the places of the computer. */
export function PlacesColumn({ className, here, onPlace, placeMenu, ref }: PlacesColumnProps) {
  const places = useComputerPlaces()
  const pinned = usePinnedPlaces()
  // This `pinned` belongs to `places` and isn't the list from `usePinnedPlaces`. Only its output
  // folders are used, and they come before Recents. While `places` is undefined, the section still
  // has Recents and the computer.
  const output = places?.pinned.filter(({ kind }) => kind === 'output') ?? []
  const own: Place[] = [
    ...output,
    { kind: 'recents', name: 'Recents', path: RECENTS },
    { kind: 'computer', name: osConventions().computer, path: COMPUTER },
  ]
  // Takes `isPinned` first, so that a section sets it once for all of its rows. It only affects
  // the menu. The path is the React key, so paths must be unique within a section.
  const rowOf = (isPinned: boolean) => (place: Place) => (
    <PlaceRow
      isHere={here !== undefined && samePlace(here, place.path)}
      key={place.path}
      menu={place.path === RECENTS || place.path === COMPUTER ? null : placeMenu({ hostPath: place.path, isPinned, name: place.name })}
      onPlace={onPlace}
      place={place}
    />
  )
  const volumes = places?.volumes ?? []
  return (
    <nav
      aria-label="Places in Files"
      className={cn('flex w-42 flex-none flex-col overflow-y-auto overscroll-contain bg-shell px-2 pb-2 text-sm @[54rem]:w-52', className)}
      ref={ref}
    >
      <Section title="Places">{own.map(rowOf(false))}</Section>
      {pinned.length > 0 && <Section title="Pinned">{pinned.map(rowOf(true))}</Section>}
      {volumes.length > 0 && <Section title="Drives">{volumes.map(rowOf(false))}</Section>}
    </nav>
  )
}

function Section({ children, title }: { children: ReactNode; title: string }) {
  // Links the section to its heading, so that screen readers announce it by its title. A fixed id
  // would be repeated by the other sections.
  const id = useId()
  return (
    <section aria-labelledby={id}>
      <h2 className="px-2 pt-3.5 pb-1.25 text-xs font-medium text-muted-foreground" id={id}>
        {title}
      </h2>
      <ul className="flex flex-col gap-px">{children}</ul>
    </section>
  )
}

type PlaceRowProps = { isHere: boolean; menu: ReactNode; onPlace: (root: string) => void; place: Place }

function PlaceRow({ isHere, menu, onPlace, place: { kind, name, path } }: PlaceRowProps) {
  const { openScreen } = useWindow()
  // Only a new tab or window needs this address. In this tab, the page changes its root through
  // `onPlace`.
  const href = folderHref(path)
  const row = (
    <button
      aria-current={isHere ? 'page' : undefined}
      className={cn(
        'flex h-7 w-full items-center gap-2 rounded-sm px-2 text-left inset-ring-ring -outline-offset-3 data-drop-target:inset-ring-2',
        isHere ? 'bg-background font-medium shadow-xs-soft' : 'hover:bg-accent data-popup-open:bg-accent',
      )}
      data-drop-folder={path === RECENTS || path === COMPUTER ? undefined : path}
      type="button"
      {...titleIfCut(name)}
      {...openClickGestures({
        open: () => onPlace(path),
        openInNewTab: () => openScreen(href, { newTab: true, behind: true }),
        openInNewWindow: () => openScreen(href, { newWindow: true }),
      })}
    >
      <PlaceMark kind={kind} path={path} />
      <span className="truncate">{name}</span>
    </button>
  )
  // The trigger uses the row's own button instead of adding an element, so the list item has the
  // same content with and without a menu.
  return (
    <li>
      {menu ? (
        <ContextMenu>
          <ContextMenuTrigger asChild>{row}</ContextMenuTrigger>
          {menu}
        </ContextMenu>
      ) : (
        row
      )}
    </li>
  )
}

/**
 * Identical strings match at once, which is enough for the roots that aren't folders. Otherwise
 * both go through `joinHostPath` with nothing to add, so two spellings that it brings to the same
 * form count as one place.
 */
const samePlace = (one: string, other: string) => one === other || joinHostPath(one, '') === joinHostPath(other, '')

type PlaceKind = 'cloud' | 'computer' | 'drive' | 'folder' | 'home' | 'output' | 'recents'

/**
 * Partial, because `folder` and `output` have no entry. `PlaceMark` chooses what to draw for
 * those.
 */
const MARKS: Partial<Record<PlaceKind, LucideIcon>> = { cloud: Cloud, computer: Laptop, drive: HardDrive, home: House, recents: Clock }
/** The icons of folders that every system creates, by their names. */
const KNOWN: Readonly<Partial<Record<string, LucideIcon>>> = {
  Desktop: Monitor,
  Documents: FileText,
  Downloads: Download,
  Movies: Film,
  Music,
  Pictures: Image,
  Videos: Film,
}

/**
 * The kind decides first, so a drive named “Music” still gets the drive icon. A plain folder is
 * looked up by its exact name: “Downloads” has an icon, but “downloads” falls through to the
 * folder glyph.
 */
function PlaceMark({ kind, path }: { kind: PlaceKind; path: string }) {
  const name = nameOf(path)
  // Without `Object.hasOwn`, a folder named “constructor” would find the function that objects
  // inherit, and React would try to render it.
  const Icon = MARKS[kind] ?? (kind === 'folder' && Object.hasOwn(KNOWN, name) ? KNOWN[name] : undefined)
  if (Icon) return <Icon absoluteStrokeWidth className="shrink-0 text-muted-foreground" size={16} strokeWidth={1.5} />
  return <FileSystemFolderGlyph className="size-4" {...(kind === 'output' && { src: outputFolderGlyphUrl() })} />
}
