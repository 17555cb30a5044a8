/*
 * Draws one root of the computer: the drives where the root is COMPUTER, otherwise a listing, with
 * one context menu around either. The step in `way` says which root, view, search and selection
 * are shown; `useFilesPage` supplies the folders, actions and drops; the kept atoms hold the
 * display choices. What a person does in the listing goes back to one of these three, so most
 * callbacks just pass it on. With a file beside it, the page leaves out both the places and the
 * toolbar.
 */
import { useAtom } from 'jotai'
import { useState, type MouseEvent, type ReactNode } from 'react'
import { createPortal } from 'react-dom'
import { nameOf } from '../../../shared/host-path.ts'
import { osConventions } from '../../../shared/os-conventions.ts'
import { cn } from '../../lib/cn.ts'
import { isTypingTarget } from '../../lib/is-typing-target.ts'
import { keptAtom } from '../../lib/kept-state.ts'
import type { FileSystemProps, ListingColumn, ListingEntry, ListingHeader } from '../file-system/contracts.ts'
import { FileSystem } from '../file-system/file-system.tsx'
import { showInFileManager } from '../folder-trail/show-in-folder.ts'
import { ContextMenu, ContextMenuTrigger } from '../ui/context-menu.tsx'
import { reasonOf } from './actions/failures.ts'
import { ComputerDrives } from './computer-drives.tsx'
import type { ComputerPageProps } from './contracts.ts'
import { NotPermitted, refusalLine } from './folders/refused-folder.tsx'
import { COMPUTER } from './host-paths.ts'
import { ICloudAccessBanner } from './placing/icloud-access-banner.tsx'
import { PlacesColumn } from './places/places-column.tsx'
import { PlacesToggle } from './places/places-toggle.tsx'
import { useIsNarrow } from './places/use-is-narrow.ts'
import { FilesToolbar } from './toolbar.tsx'
import { useFilesPage } from './use-files-page.ts'

const placesOpenAtom = keptAtom<boolean>('view', 'files-places.v1', true)
const hiddenFilesAtom = keptAtom<boolean>('view', 'files-hidden.v1', false)
const columnsAtom = keptAtom<readonly ListingColumn[]>('view', 'files-columns.v1', ['updatedAt', 'kind', 'size'])
/**
 * Not to be mixed up with the atom below: this object goes to the listing as `listColumnWidths`,
 * the single number as `columnWidth`.
 */
const columnWidthsAtom = keptAtom<NonNullable<FileSystemProps['listColumnWidths']>>('view', 'files-column-widths.v1', {})
const columnWidthAtom = keptAtom<number>('view', 'files-column-width.v1', 220)

/** How far each folder was scrolled, for as long as its tab stands in Files, also while a file is open there. */
const scrolled = new WeakMap<object, Map<string, Map<string, number>>>()
/**
 * Answers the live map, not a copy: the same tab and root get the same one again, so offsets
 * written to it outlast a remount of the listing. Missing levels are made on the way. The tab is
 * known by the identity of the object passed in, here `way.go`; another object starts with an
 * empty map. As the keys are held weakly, the offsets can go once nothing else holds that object.
 */
function scrollOffsetsOf(tab: object, root: string): Map<string, number> {
  const ofTab = scrolled.get(tab) ?? new Map<string, Map<string, number>>()
  scrolled.set(tab, ofTab)
  const ofRoot = ofTab.get(root) ?? new Map<string, number>()
  ofTab.set(root, ofRoot)
  return ofRoot
}

/** A folder of the computer with everything that is done to it, between the places at its side and the toolbar over it. */
export function ComputerPage(props: ComputerPageProps) {
  const { besideFile, slots, useMenus, way } = props
  const { root, select, view = 'table' } = way.step
  const page = useFilesPage(props)
  const { drops, filesPage, folders, look } = page
  // A hook that comes in as a prop, so it has to be called on every render and in this place, and
  // the caller must not swap it for one with other hooks inside. It needs `filesPage`, hence its
  // place after `useFilesPage`.
  const menus = useMenus(filesPage)
  const [showsHiddenFiles, setShowsHiddenFiles] = useAtom(hiddenFilesAtom)
  const [listColumns, setListColumns] = useAtom(columnsAtom)
  const [listColumnWidths, setListColumnWidths] = useAtom(columnWidthsAtom)
  const [columnWidth, setColumnWidth] = useAtom(columnWidthAtom)
  // Closing the menu changes `isOpen` alone and leaves the entry, so the menu's content stays the
  // same while it goes. Whoever reads the entry as the current target has to check `isOpen` too,
  // as `menuTargetPath` does.
  const [menuAt, setMenuAt] = useState<{ entry?: ListingEntry; isOpen: boolean }>({ isOpen: false })
  const { folder } = folders
  // Only undefined means that no file is open beside the folder; any other value, even an empty
  // one, hides the toolbar and the places.
  const isAlone = besideFile === undefined

  const toolbar = (header: ListingHeader) => (
    <FilesToolbar ask={menus.ask} header={header} isRecents={filesPage.isRecents} overflow={menus.overflow} />
  )
  // Adds the path on this computer to what the listing reports. An entry that has none is passed
  // over without a word.
  const hostPathAnd =
    (show: typeof props.onQuickLook) =>
    (entry: ListingEntry, element: () => Element | null): void => {
      const hostPath = filesPage.hostPathOf(entry)
      if (hostPath !== undefined) show?.(entry, hostPath, element)
    }
  const { actions, current, folderOnScreenPath } = filesPage
  const { error } = folders
  // The key makes a new listing for each root, so nothing held inside it carries over; a walk
  // within the root only changes `path`. An error takes the place of the empty state only while
  // there is no folder: one that was read before stays on screen when a later read fails.
  const body =
    root === COMPUTER ? (
      <ComputerDrives onOpen={(path) => page.arriveAt(path)} select={select} />
    ) : (
      <FileSystem
        key={root}
        ref={page.takeListing}
        arrivals={page.arrivals}
        columnWidth={columnWidth}
        dropTargetPath={drops.dropTargetPath}
        emptyState={
          error && !folder ? { title: 'Couldn’t open this folder', description: reasonOf(error) ?? 'Try again in a moment.' } : undefined
        }
        group={look.group}
        hostPathOfItem={filesPage.hostPathOf}
        isLoading={folders.isLoading}
        items={folders.items}
        listColumns={listColumns}
        listColumnWidths={listColumnWidths}
        loadChildren={folders.loadChildren}
        menuTargetPath={menuAt.isOpen ? (menuAt.entry?.path ?? null) : null}
        openBesidePath={besideFile === undefined ? null : (filesPage.selectedItem?.path ?? besideFile)}
        path={current}
        prefetchChildren={folders.prefetch}
        quickLookOpen={props.quickLookOpen}
        renderHeader={isAlone ? (header) => <InTail slots={slots}>{toolbar(header)}</InTail> : undefined}
        renderStage={menus.stageOf}
        renderUnreadable={(path, place) => {
          // Null leaves the matter to the listing. An inline place has room for one line, any
          // other gets the whole panel. Once access is granted, a folder inside is read again
          // where it is, while any other becomes the new root.
          const refused = folders.refusalOf(path)
          if (!refused) return null
          if (place === 'inline') return refusalLine(refused.reason)
          return (
            <NotPermitted
              key={refused.path}
              onGranted={(granted, isInside) => (isInside ? folders.reread() : page.arriveAt(granted))}
              refused={refused}
            />
          )
        }}
        rootTitle={filesPage.isRecents ? 'Recents' : nameOf(page.rootHostPath ?? root)}
        scrollOffsets={scrollOffsetsOf(way.go, root)}
        search={way.step.query ?? ''}
        select={select ?? null}
        showsHiddenFiles={showsHiddenFiles}
        sort={look.sort}
        view={view}
        {...(folder?.kind === 'listing' &&
          folder.truncated && {
            partialFolder: {
              total: folder.total,
              action: { label: osConventions().showInFileManager, onPress: () => showInFileManager(folder.path) },
            },
          })}
        onArrowBesideFile={props.onArrowBesideFile}
        onColumnWidthChange={setColumnWidth}
        onCopy={actions.copyFiles}
        onCopyPath={actions.copyPath}
        onCut={actions.cutFiles}
        onDuplicate={actions.duplicate}
        onFileOpen={page.open}
        onGroupChange={(group) => look.keep({ sort: look.sort, group })}
        onItemContextMenu={(entry) => setMenuAt({ entry, isOpen: true })}
        onLeaveRoot={page.leaveRoot}
        onListColumnsChange={setListColumns}
        onListColumnWidthsChange={setListColumnWidths}
        onMoveHere={actions.moveHere && (() => actions.moveHere?.())}
        onNewFolder={actions.newFolder}
        onOpenFolderChange={folders.onOpenFolderChange}
        onOpenSeveral={actions.openSeveral}
        onQuickLook={props.onQuickLook && hostPathAnd(props.onQuickLook)}
        onQuickLookFollow={props.onQuickLookFollow && hostPathAnd(props.onQuickLookFollow)}
        onRenameCommit={page.changes.rename}
        onSearchChange={(query) => way.go({ type: 'search', query })}
        onSelectionChange={page.onSelectionChange}
        onShowHiddenFilesChange={setShowsHiddenFiles}
        onSortChange={(sort) => look.keep({ sort, group: look.group })}
        onTrash={actions.trash}
        onViewChange={(next) => {
          // The view that is drawn is read from the step, so the step has to change; telling
          // `look` alone would leave the screen as it is.
          way.go({ type: 'setLayout', view: next })
          look.keepView(next)
        }}
        onWalk={page.onWalk}
      />
    )

  return (
    <div className="relative flex size-full min-h-0 min-w-0 bg-background" data-files-page ref={page.setFrame}>
      {isAlone && (
        <Places frame={page.frame} here={folderOnScreenPath ?? root} placeMenu={menus.placeMenu} slots={slots} onPlace={page.arriveAt} />
      )}
      <ContextMenu onOpenChange={(isOpen) => setMenuAt((before) => ({ ...before, isOpen }))}>
        <ContextMenuTrigger asChild>
          <div
            className="flex min-h-0 min-w-0 flex-1 flex-col"
            data-files-listing
            onAuxClick={menus.onAuxClick}
            onContextMenuCapture={(event: MouseEvent) => {
              // Stopping the event in the capture phase keeps it from the rows and the menu's
              // trigger, so text fields and the drives don't open this menu.
              if (root === COMPUTER || isTypingTarget(event.target)) event.stopPropagation()
              // The row under the pointer, if there is one, says so after this.
              else setMenuAt({ isOpen: true })
            }}
            onPaste={(event) => void page.pasting.onPaste(event)}
            {...drops.handlers}
          >
            {folder?.kind === 'listing' && folder.appFoldersLocked && <ICloudAccessBanner />}
            {body}
          </div>
        </ContextMenuTrigger>
        {menus.contextMenu(menuAt.entry)}
      </ContextMenu>
      {page.dialog}
    </div>
  )
}

/** The toolbar stands at the end of the row over the tab, or over the listing where there is none. */
function InTail({ children, slots }: { children: ReactNode; slots: ComputerPageProps['slots'] }) {
  if (!slots)
    return <div className="flex h-(--bar-height) flex-none items-center justify-end gap-0.5 border-b border-border px-1.5">{children}</div>
  // Until the tail element exists, nothing is drawn. React events from the portal still bubble
  // through the listing's React parents, wherever the toolbar stands in the document.
  return slots.tail ? createPortal(children, slots.tail) : null
}

type PlacesProps = {
  frame: HTMLElement | null
  here: string
  onPlace: (root: string) => void
  /**
   * Taken from the column's own props, so that the two can't drift apart.
   */
  placeMenu: Parameters<typeof PlacesColumn>[0]['placeMenu']
  slots: ComputerPageProps['slots']
}

/** The places stand beside the folder, or over it for as long as one is chosen where there is no room for both. */
function Places({ frame, here, onPlace, placeMenu, slots }: PlacesProps) {
  const isNarrow = useIsNarrow(frame)
  const [isKept, setKept] = useAtom(placesOpenAtom)
  const [isOver, setOver] = useState(false)
  // Two separate states: with `isKept` true, a window that becomes narrow starts with the places
  // closed, as `isOver` is false, and shows them again once it is wide. Toggling while narrow
  // leaves the kept choice alone.
  const isOpen = isNarrow ? isOver : isKept
  const toggle = <PlacesToggle isOpen={isOpen} onToggle={() => (isNarrow ? setOver(!isOver) : setKept(!isKept))} />
  const column = (
    <PlacesColumn
      className={cn(isNarrow ? 'absolute inset-y-0 left-0 z-30 border-r border-border shadow-float-md' : 'border-r border-border')}
      here={here}
      onPlace={(root) => {
        // Closes the places that lie over the folder, which would otherwise cover the one just
        // chosen. Beside the folder this changes nothing on screen.
        setOver(false)
        onPlace(root)
      }}
      placeMenu={placeMenu}
    />
  )
  return (
    <>
      {slots ? slots.lead && createPortal(toggle, slots.lead) : <div className="absolute top-1.5 left-1.5 z-10">{toggle}</div>}
      {isOpen && !isNarrow && column}
      {isOpen && isNarrow && (
        <div
          className="contents"
          onKeyDown={(event) => {
            // Escape closes just the places; handlers further up don't hear of it. It arrives here
            // only while the focus is inside.
            if (event.key !== 'Escape') return
            event.stopPropagation()
            setOver(false)
          }}
        >
          <div aria-hidden className="absolute inset-0 z-30" onPointerDown={() => setOver(false)} />
          {column}
        </div>
      )}
    </>
  )
}
