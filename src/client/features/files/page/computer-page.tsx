/*
 * Renders a Files page: the listing or the disks, the places beside it, the toolbar and the
 * context menu around it all. `way.step` says which root, view, search and selection to show, and
 * `useFilesPage` supplies the data and actions for them. The result feeds `useMenus`, whose menus
 * are placed here. Changes go back through `way.go`, the page's actions or the kept atoms, and
 * return as new props of `FileSystem`. With a file open beside it, the page is reduced to the
 * listing.
 */
import { useAtom } from 'jotai'
import { useCallback, useId, useState, type MouseEvent } from 'react'
import { nameOf } from '../../../../shared/host-path.ts'
import { osConventions } from '../../../../shared/os-conventions.ts'
import { isTypingTarget } from '../../../kit/tools/is-typing-target.ts'
import { keptAtom } from '../../../common/base/kept-state.ts'
import type { FileSystemProps, ListingColumn, ListingEntry, ListingHeader } from '../listing/contracts.ts'
import { FileSystem } from '../listing/file-system.tsx'
import { isPicture } from '../listing/listing.ts'
import { showInFileManager } from '../../../common/files/trail/show-in-folder.ts'
import { ContextMenu, ContextMenuTrigger } from '../../../kit/ui/context-menu.tsx'
import { reasonForPerson } from '../actions/failures.ts'
import { ComputerDrives } from './computer-drives.tsx'
import type { ComputerPageProps } from './contracts.ts'
import { CutRows } from './cut-rows.tsx'
import { NotPermitted, refusalLine } from './folders/refused-folder.tsx'
import { COMPUTER } from './host-paths.ts'
import { hiddenFilesAtom } from './looks.ts'
import { InSlot, Places } from './places/places.tsx'
import { FilesToolbar } from './toolbar.tsx'
import { useRowSlots, type RowSlotRefs } from '../../../common/tabs/row-slots.ts'
import { useFilesPage } from './use-files-page.ts'
import { rpcClient } from '../../../common/base/rpc/client.ts'
import { Button } from '../../../kit/ui/button.tsx'

/**
 * Defined at module level, so pages in the same jotai store share their columns and widths, and a
 * change in one shows in the others.
 */
const columnsAtom = keptAtom<readonly ListingColumn[]>('view', 'files-columns.v1', ['updatedAt', 'kind', 'size'])
const columnWidthsAtom = keptAtom<NonNullable<FileSystemProps['listColumnWidths']>>('view', 'files-column-widths.v1', {})
const columnWidthAtom = keptAtom<number>('view', 'files-column-width.v1', 220)

/** The scroll position of each folder. It is kept while the tab shows Files, even if a file is open there. */
const scrolled = new WeakMap<object, Map<string, Map<string, number>>>()
/**
 * Creates the missing levels and returns the live map, so offsets written into it are found again
 * by the next call with the same tab and root. `ComputerPage` passes `way.go` as the tab, so the
 * offsets last only as long as that function keeps its identity. Once nothing else holds it, the
 * weak map lets them be collected.
 */
function scrollOffsetsOf(tab: object, root: string): Map<string, number> {
  const ofTab = scrolled.get(tab) ?? new Map<string, Map<string, number>>()
  scrolled.set(tab, ofTab)
  const ofRoot = ofTab.get(root) ?? new Map<string, number>()
  ofTab.set(root, ofRoot)
  return ofRoot
}

/** A folder of the computer and everything that can be done in it, with the places beside it and the toolbar above. */
export function ComputerPage(props: ComputerPageProps) {
  const { besideFile, useMenus, way } = props
  // Called even if the caller brings its own slots, because a hook must run on every render. Its
  // slots are used, and `OwnRow` is rendered, only without the caller's.
  const own = useRowSlots()
  const slots = props.slots ?? own.slots
  const { root, select, view = 'table' } = way.step
  const page = useFilesPage(props)
  const { drops, filesPage, folders, look } = page
  // Has to follow `useFilesPage`, whose `filesPage` it needs, and precede the toolbar and the
  // context menu, which use its result.
  const menus = useMenus(filesPage)
  const [showsHiddenFiles, setShowsHiddenFiles] = useAtom(hiddenFilesAtom)
  const [listColumns, setListColumns] = useAtom(columnsAtom)
  const [listColumnWidths, setListColumnWidths] = useAtom(columnWidthsAtom)
  const [columnWidth, setColumnWidth] = useAtom(columnWidthAtom)
  // The row whose menu is open, or no entry for the folder itself. Closing changes only `isOpen`
  // and keeps the entry, so the menu doesn't switch to the folder's actions while it closes. The
  // row's highlight depends on both and goes at once.
  const [menuAt, setMenuAt] = useState<{ entry?: ListingEntry; isOpen: boolean }>({ isOpen: false })
  // Unique to each mounted page. It is written to `data-files-listing` and given to `CutRows`, so
  // both refer to the same listing even if several pages are in the document.
  const listing = useId()
  const { folder } = folders
  // Beside an open file, the places, the toolbar and its own row are all left out.
  const isAlone = besideFile === undefined

  // A function, because the listing provides `header` when it renders its header. `InSlot` then
  // puts the toolbar into the tail slot and not into the listing.
  const toolbar = (header: ListingHeader) => (
    <FilesToolbar
      ask={menus.ask}
      focusListing={filesPage.actions.focusBrowser}
      header={header}
      isRecents={filesPage.isRecents}
      overflow={menus.overflow}
    />
  )
  // Adapts a Quick Look handler to the listing, which knows a row but not its path on the
  // computer. A row without such a path is ignored. Callers wrap a handler only if it exists, so
  // the listing gets `undefined` where Quick Look isn't offered.
  const hostPathAnd =
    (show: typeof props.onQuickLook) =>
    (entry: ListingEntry, element: () => Element | null): void => {
      const hostPath = filesPage.hostPathOf(entry)
      if (hostPath !== undefined) show?.(entry, hostPath, element)
    }
  // Taken out of their objects so that the callback below depends on these functions alone, and
  // not on objects that may be new on each render.
  const { arriveAt } = page
  const { refusalOf, reread } = folders
  // A stable function, because the rows of a large folder are rebuilt whenever it changes.
  const renderUnreadable = useCallback<NonNullable<FileSystemProps['renderUnreadable']>>(
    (path, place) => {
      // The refusal is looked up for each path, so a folder without one renders nothing here.
      const refused = refusalOf(path)
      if (!refused) return null
      if (place === 'inline') return refusalLine(refused.reason)
      // The key gives each refused folder a fresh panel, without state from the one before. After
      // access is granted, a folder that counts as inside is read again in place, and otherwise
      // the page moves to the granted one.
      return (
        <NotPermitted key={refused.path} onGranted={(granted, isInside) => (isInside ? reread() : arriveAt(granted))} refused={refused} />
      )
    },
    [arriveAt, refusalOf, reread],
  )
  const { actions, current, folderOnScreenPath } = filesPage
  const { error } = folders
  // The computer root has no listing, so none of the listing's props or its toolbar apply there.
  // For other roots, the key remounts `FileSystem` whenever the root changes, so its internal
  // state doesn't carry over. An error replaces the empty state only if no folder has been loaded.
  // Sort and group are kept together, so changing one passes on the current value of the other.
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
          error && !folder
            ? {
                title: filesPage.isRecents ? 'Couldn’t load your recent files' : 'Couldn’t open this folder',
                description: reasonForPerson(error) ?? 'Try again in a moment.',
              }
            : filesPage.isRecents
              ? { title: 'No recent files', description: 'Files that you open show up here.' }
              : undefined
        }
        group={look.group}
        finding={folders.finding}
        hostPathOfItem={filesPage.hostPathOf}
        isLoading={folders.isLoading}
        isPictureBeside={besideFile !== undefined && isPicture({ kind: 'file', name: nameOf(besideFile) })}
        items={folders.items}
        listColumns={listColumns}
        listColumnWidths={listColumnWidths}
        loadChildren={folders.loadChildren}
        menuTargetPath={menuAt.isOpen ? (menuAt.entry?.path ?? null) : null}
        openBesidePath={besideFile === undefined ? null : (filesPage.selectedItem?.path ?? besideFile)}
        path={current}
        prefetchChildren={folders.prefetch}
        quickLookOpen={props.quickLookOpen}
        renderHeader={isAlone ? (header) => <InSlot slot={slots.tail}>{toolbar(header)}</InSlot> : undefined}
        renderStage={menus.stageOf}
        renderUnreadable={renderUnreadable}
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
        onChosen={page.choose}
        onColumnWidthChange={setColumnWidth}
        onCopy={actions.copyFiles}
        onCopyPath={actions.copyPath}
        onCut={actions.cutFiles}
        onDuplicate={actions.duplicate}
        onFileOpen={page.open}
        onFolderRenamed={(from, to) => page.bringTo({ type: 'rename', from, to })}
        onGroupChange={(group) => look.keepLook({ sort: look.sort, group })}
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
        onSortChange={(sort) => look.keepLook({ sort, group: look.group })}
        onTrash={actions.trash}
        onViewChange={(next) => {
          // `view` is read from `way.step`, so this call is what changes the layout on screen.
          // `keepView` receives the same choice separately.
          way.go({ type: 'setLayout', view: next })
          look.keepView(next)
        }}
        onWalk={page.onWalk}
      />
    )

  return (
    <div className="flex size-full min-h-0 min-w-0 flex-col bg-background">
      {isAlone && !props.slots && <OwnRow refs={own.refs} />}
      <div className="@container relative flex min-h-0 min-w-0 flex-1" data-files-page ref={page.setFrame}>
        {isAlone && (
          <Places frame={page.frame} here={folderOnScreenPath ?? root} placeMenu={menus.placeMenu} slots={slots} onPlace={page.goToPlace} />
        )}
        <ContextMenu onOpenChange={(isOpen) => setMenuAt((before) => ({ ...before, isOpen }))}>
          <ContextMenuTrigger asChild>
            <div
              className="flex min-h-0 min-w-0 flex-1 flex-col"
              data-files-listing={listing}
              onAuxClick={menus.onAuxClick}
              onContextMenuCapture={(event: MouseEvent) => {
                // Runs in the capture phase, before the trigger sees the event. Stopping it here
                // keeps the app's menu closed over disks and text fields, and since the default
                // isn't prevented, the browser's own menu can still appear. Elsewhere, setting no
                // entry first clears the row of the previous menu, so a click on the empty area
                // gets the folder's menu.
                if (root === COMPUTER || isTypingTarget(event.target)) event.stopPropagation()
                // If there is a row under the pointer, its own handler runs after this and sets it.
                else setMenuAt({ isOpen: true })
              }}
              onPaste={(event) => void page.pasting.onPaste(event)}
              {...drops.handlers}
            >
              {folder?.kind === 'listing' && folder.appFoldersLocked && <ICloudAccessBanner />}
              <CutRows items={folders.items} listing={listing} root={root} />
              {body}
            </div>
          </ContextMenuTrigger>
          {menus.contextMenu(menuAt.entry)}
        </ContextMenu>
      </div>
      {page.dialog}
    </div>
  )
}

/** The toolbar's own row, for tabs without a row above. */
const OwnRow = ({ refs }: { refs: RowSlotRefs }) => (
  <div className="flex h-(--bar-height) flex-none items-center justify-between border-b border-border px-1.5">
    <span ref={refs.lead} />
    <span className="flex gap-0.5" ref={refs.tail} />
  </div>
)

/** Shown at the top of iCloud Drive while macOS keeps the app from other apps' files. macOS asks the person only once. */
const ICloudAccessBanner = () => (
  <div className="flex flex-none flex-wrap items-center justify-end gap-x-3 gap-y-2 border-b border-border px-3 py-2 text-sm">
    <p className="min-w-0 flex-[1_1_16rem] text-pretty text-soft-foreground">
      Some folders in iCloud Drive need your permission before Tesselwick can show them. You can turn on iCloud Drive for Tesselwick in
      System Settings.
    </p>
    <Button onClick={() => void rpcClient.features.openPrivacySettings.call({ pane: 'FilesAndFolders' })} size="xs" variant="outline">
      Open System Settings
    </Button>
  </div>
)
