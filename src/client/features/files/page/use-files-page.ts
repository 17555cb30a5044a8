/*
 * Drives one Files page: it turns the address in step and the rows of the current folder into a
 * selection, sort order, actions and drop handling. Navigation goes out through go or bringTo and
 * comes back as a new step, while selection is kept here beside a count of arrivals that tells
 * when it is stale. The file actions are created once and read the page through a held object,
 * which a layout effect refreshes after each render, so an action that runs long still sees the
 * latest page. Rows that an action has just added are awaited and selected by a later render, once
 * the listing contains them.
 */
import { useQueryClient } from '@tanstack/react-query'
import { useAtom, useAtomValue, useStore } from 'jotai'
import { useCallback, useEffect, useLayoutEffect, useMemo, useReducer, useRef, useState } from 'react'
import { folderOf, nameOf } from '../../../../shared/host-path.ts'
import { currentOs, osConventions } from '../../../../shared/os-conventions.ts'
import { keptInPlaceReason } from '../../../../shared/kept-in-place.ts'
import { chatWorkFolderIn } from '../../../../shared/tesselwick-folders.ts'
import { useIsActiveTab } from '../../../kit/hooks/active-tab.ts'
import { api } from '../../../common/base/bridge-api.ts'
import { chatListOptions } from '../../../common/chats/chat-list-options.ts'
import { ownDraggedPaths, ownFileDragInAir } from '../../../common/files/drag/own-drag.ts'
import { useComputerPlaces } from '../../../common/files/folders/computer-places.ts'
import { isTypingTarget } from '../../../kit/tools/is-typing-target.ts'
import { listingPathIn } from '../../../common/files/listing/listing-path.ts'
import type { FileSystemHandle, ListingEntry, ListingItem } from '../listing/contracts.ts'
import { entryOf, pathParent } from '../../../common/files/listing/listing-index.ts'
import { extensionOf } from '@tesselwick/shared/file-extensions.ts'
import { sortChosen, type FileSystemSort } from '../../../common/files/listing/sorting.ts'
import { toast } from '../../../kit/ui/toast/index.ts'
import { useWindow } from '../../../common/tabs/context.ts'
import { tabSurfaceAtom, useSurfaceTabId } from '../../../common/tabs/tab-surface.ts'
import { createFileChanges } from '../actions/change-files.ts'
import { dropIntoOf, folderRowAt, maySpring } from '../actions/drop-places.ts'
import { shareFilesCut } from '../../../common/files/files-cut.ts'
import type { PageNow } from '../actions/page-now.ts'
import { createPasting } from '../actions/paste.ts'
import { undoLast } from '../actions/undo.ts'
import { useFileDrops } from '../actions/use-file-drops.ts'
import { usePlaceDrops } from '../actions/use-place-drops.ts'
import type { ComputerPageProps, FilesActions, FilesPage } from './contracts.ts'
import { followMissingFolder } from './folders/follow-missing.ts'
import { usePageFolders, useWorkspaceFolder } from './folders/use-page-folders.ts'
import { COMPUTER, hostPathIn, listingPathOf, RECENTS, rootAbove, rootHostPathOf } from './host-paths.ts'
import { arrivalViewOf, FIRST_SORT, folderKeyOf, folderLooksAtom, RECENTS_SORT, viewAtom, withLook, type FolderLook } from './looks.ts'
import { openInTabs } from '../menus/menu-actions.ts'
import { useClashQuestions } from './placing/use-clash-questions.tsx'
import { letterOf } from '../../../../shared/accelerators.ts'

/** Rows that an action has added are selected once they are listed, if that happens within this time. */
const LISTED_WITHIN_MS = 3000

/**
 * The key lets a selected row be found again after it gets another name. Rows known from the
 * address or from a host path carry no key, so they are found by path alone.
 */
type PickedRow = Pick<ListingEntry, 'key' | 'path'>
/**
 * A selection still to be made. until is a time in milliseconds as given by Date.now(), and
 * isChosen means the rows are also passed to choose, not just selected.
 */
type Awaited = { hostPaths: readonly string[]; isChosen?: boolean | undefined; until: number }

/** The state of a Files page, and everything that can be done there. */
export function useFilesPage(props: ComputerPageProps) {
  const { onOpenFile, onSelectionChange, way } = props
  const { go, step } = way
  const { path: current, root, view = 'table' } = step
  const isRecents = root === RECENTS
  const rootHostPath = rootHostPathOf(root)
  const folderOnScreenPath = hostPathIn(root, current)
  const isUp = useIsActiveTab()
  const { openScreen } = useWindow()
  const client = useQueryClient()
  const workspace = useWorkspaceFolder()
  const { knownFolders, mounts } = useComputerPlaces() ?? {}
  const folders = usePageFolders(root, current, { isByName: useIsByName(root, current, view), search: step.query ?? '' })
  const { ask, dialog } = useClashQuestions()
  // Passed as a lazy initializer, so the held object and the file actions in it stay the same for
  // as long as the page is mounted.
  const [held] = useState(createHeld)
  const [frame, setFrame] = useState<HTMLElement | null>(null)

  /** Counts how often the page itself has navigated. */
  const [brought, bring] = useReducer((times: number) => times + 1, 0)
  // A navigation counted by either side changes the sum, which makes a selection stored under the
  // old number invalid.
  const arrivals = way.arrivals + brought

  // The selection is valid until the person navigates.
  const [picked, setPicked] = useState<{ at: number; rows: readonly PickedRow[] }>({ at: -1, rows: [] })
  // Rows picked here count only while their number matches arrivals. After that the selection
  // falls back to the single row named in the address, or to none.
  const selectedRows = useMemo(
    () => (picked.at === arrivals ? picked.rows : step.select === undefined ? [] : [{ path: step.select }]),
    // The address only repeats the selection that was made here, so it isn't a dependency.
    // oxlint-disable-next-line react/exhaustive-deps
    [arrivals, picked],
  )
  const entryAt = useEntryAt(folders.items)
  // Passing the old row along keeps a renamed file selected. Rows that aren't listed drop out
  // here, but their paths stay in selected below.
  const selectedItems = useMemo(() => selectedRows.flatMap((row) => entryAt(row.path, row) ?? []), [entryAt, selectedRows])
  const selected = selectedRows.map(({ path }) => path)

  const hostPathOf = useCallback((entry: ListingEntry) => hostPathIn(root, entry.path), [root])
  // Gives the first reason found, so one entry that must stay is enough to hold back the whole
  // group. Entries without a host path are passed over.
  const keptReasonOf = (entries: readonly ListingEntry[]) => {
    const home = api?.homeDir ?? ''
    const facts = {
      chatWork: {
        folders: [chatWorkFolderIn(home)],
        // Reads the chat list from the query cache without fetching it. Until the list has been
        // loaded, no folder counts as belonging to a chat.
        isOfChat: (folder: string) => client.getQueryData(chatListOptions.queryKey)?.some(({ id }) => id === nameOf(folder)) ?? false,
      },
      home,
      knownFolders,
      mounts,
      os: currentOs(),
      ...(workspace && { workspace }),
    }
    for (const entry of entries) {
      const hostPath = hostPathOf(entry)
      const reason = hostPath === undefined ? undefined : keptInPlaceReason(hostPath, facts)
      if (reason) return reason
    }
    return undefined
  }

  // The hook returns a function that useState runs on the first render only, so a later change of
  // root or selection doesn't restore the old rows again.
  const [left] = useState(useSelectionLeft(root, step.select))
  const awaited = useRef<Awaited | null>(left)
  const isSelecting = useRef(false)
  /** The selection from before a drag opened its first folder. */
  const pickedBefore = useRef<readonly string[]>(undefined)
  /** A drag has opened a place outside the listing. */
  const isAtPlace = useRef(false)
  function showPicked(paths: readonly string[]) {
    // The listing may report this selection back while select runs. The flag makes
    // onSelectionChange ignore that, or it would store the rows again and navigate a second time.
    isSelecting.current = true
    held.listing()?.select(paths)
    isSelecting.current = false
    // A newer selection replaces one that is still awaited; otherwise rows listed late would take
    // the selection away again.
    awaited.current = null
    setPicked({ at: arrivals, rows: paths.map((path) => entryAt(path) ?? { path }) })
  }
  function select(paths: readonly string[]) {
    showPicked(paths)
    // The address holds just the first path and whether there are more. An empty selection is sent
    // as null.
    go({ type: 'select', path: paths[0] ?? null, several: paths.length > 1 })
  }
  /** Beside an open file, shows what the person has gone to. */
  function choose(paths: readonly string[], isHeld = false) {
    const [select] = paths
    // A folder's listing path ends with a slash, so only a single file gets through. Several rows,
    // a folder or nothing at all are reported as undefined.
    const file = paths.length === 1 && !select.endsWith('/') ? hostPathIn(root, select) : undefined
    props.onChosen?.(file === undefined ? undefined : { file, select }, isHeld)
  }
  /** An action may take long, and the person write by then. */
  const chooseAfterAct = (paths: readonly string[]) => isTypingTarget(document.activeElement) || choose(paths)
  /** Selects the awaited rows once all are listed. When the time is up, selects those that are. */
  function selectAwaited() {
    if (!awaited.current) return
    const { hostPaths, isChosen, until } = awaited.current
    // Tries both forms of each listing path and keeps the one that is listed. A host path that
    // isn't listed in either form adds nothing, so comparing the lengths shows whether rows are
    // still missing.
    const rows = hostPaths.flatMap((hostPath) => {
      const paths = [listingPathOf(root, hostPath, true), listingPathOf(root, hostPath, false)]
      return paths.find((path) => path !== undefined && entryAt(path)) ?? []
    })
    // With two of three rows listed, this waits, and after the 3000 ms it selects those two. If
    // none is listed by then, the wait is dropped.
    if (rows.length === hostPaths.length || (rows.length && Date.now() > until)) {
      select(rows)
      if (isChosen) chooseAfterAct(rows)
    } else if (Date.now() > until) awaited.current = null
  }
  function selectThere(hostPaths: readonly string[], isChosen?: boolean): boolean {
    // Outside Recents, only paths directly inside the folder on screen can be awaited. The listing
    // is asked first for that folder, and current is used when it can't tell.
    const there = hostPaths.filter((path) => isRecents || folderOf(path) === hostPathIn(root, held.listing()?.folderOnScreen() ?? current))
    // Returns before awaited is touched, so a wait already under way goes on. A result of true
    // means that the rows are awaited, not that they are selected yet.
    if (!there.length) return false
    awaited.current = { hostPaths: there, isChosen, until: Date.now() + LISTED_WITHIN_MS }
    selectAwaited()
    return true
  }

  // Some of these functions use bringTo, which is declared further down. That works because they
  // are called after the render has finished; calling one during the render would throw.
  const now: Omit<PageNow, 'listing'> = {
    ask,
    ...(props.besideFile !== undefined && { besideFile: props.besideFile }),
    choose: chooseAfterAct,
    current,
    focusBrowser: () => isUp && held.focus(),
    go,
    hostPathOf,
    keptReasonOf,
    reread: folders.reread,
    root,
    select,
    selectThere,
    springInto(path) {
      go({ type: 'spring', path })
      if (view !== 'columns') return
      // In columns, opening a folder means selecting it.
      pickedBefore.current ??= selected
      // Uses showPicked, not select, so that this passing selection isn't sent on as a step of its
      // own.
      showPicked([path])
    },
    springTo(hostPath) {
      bringTo({ type: 'spring', path: '', root: hostPath })
      // The remembered paths belong to the root that is being left, so they can't be selected
      // again at the new place.
      pickedBefore.current = undefined
      isAtPlace.current = true
    },
    // A drop leaves the person where the drag has led and just clears the memory. A drag that ends
    // without a drop brings back the earlier selection, and counts as an arrival if it had gone to
    // another place.
    endSpring(dropped) {
      go({ type: 'endSpring', dropped })
      if (isAtPlace.current && !dropped) bring()
      isAtPlace.current = false
      if (pickedBefore.current && !dropped) showPicked(pickedBefore.current)
      pickedBefore.current = undefined
    },
    view,
    walkTo: (path) => bringTo({ type: 'walk', path }),
  }
  // Has no dependencies on purpose: each render hands over fresh functions. The cleanup silences
  // the old ones first, and on unmount nothing replaces them, so they stay silent.
  useLayoutEffect(() => {
    held.drew(now)
    return held.left
  })
  // Runs after each render, because new rows arrive with one. No timer is set, so a wait that has
  // run out is noticed at the next render.
  useEffect(selectAwaited)
  useEffect(shareFilesCut, [])

  const { changes, page, pasting } = held

  /** Navigates without the listing having done so by itself. */
  const bringTo = useCallback(
    (intent: Parameters<typeof go>[0]) => {
      // The count must go up along with the step. With go alone, rows picked before would still
      // pass as the current selection.
      go(intent)
      bring()
    },
    [go],
  )
  const arriveAt = useCallback(
    (to: string, selectThere?: string) =>
      bringTo({ type: 'arrive', root: to, view: arrivalViewOf(to, ''), ...(selectThere !== undefined && { select: selectThere }) }),
    [bringTo],
  )
  function leaveRoot() {
    if (rootHostPath === undefined) return
    // Going up selects the folder just left. Where no root lies above, the page shows the computer
    // with this root selected.
    const above = rootAbove(rootHostPath)
    if (above) bringTo({ type: 'arrive', root: above.root, select: above.select, view })
    else arriveAt(COMPUTER, rootHostPath)
  }

  function open(entry: ListingEntry) {
    const hostPath = hostPathOf(entry)
    if (entry.kind === 'folder') now.walkTo(entry.path)
    else if (hostPath !== undefined) onOpenFile(entry, hostPath, folderOnScreenPath)
  }

  // If the current folder is deleted, go to the one that contained it.
  const { folder, isGone } = folders
  // Keeps the message to one when several levels are missing. If both c and the b around it are
  // gone, leaving c shows a toast, leaving b doesn't, and the flag is reset once an existing
  // folder has loaded.
  const wasTold = useRef(false)
  useEffect(() => {
    if (folder && !isGone) wasTold.current = false
    if (!isGone || folderOnScreenPath === undefined) return undefined
    let isLookedAt = true
    const leave = () => {
      // An open file shows this itself.
      if (!wasTold.current && step.file === undefined) toast(`“${nameOf(folderOnScreenPath)}” is no longer there`)
      wasTold.current = true
      const above = folderOf(folderOnScreenPath)
      // Where folderOf gives back the same path, there is nothing further up, so the page goes to
      // the computer instead of looping on the missing folder.
      bringTo({ type: 'leaveGone', root: above === folderOnScreenPath ? COMPUTER : above })
    }
    void followMissingFolder(folderOnScreenPath, { go: (intent) => isLookedAt && bringTo(intent), root }).then(
      (isFollowed) => !isFollowed && isLookedAt && leave(),
    )
    // The search for the folder may end after the person has moved on. Its result must not
    // navigate then.
    return () => void (isLookedAt = false)
    // oxlint-disable-next-line react/exhaustive-deps
  }, [folder, folderOnScreenPath, isGone])

  useEffect(() => onSelectionChange?.(selectedItems, hostPathOf), [hostPathOf, onSelectionChange, selectedItems])
  const { onFolderChange } = props
  useEffect(() => onFolderChange?.(folderOnScreenPath), [folderOnScreenPath, onFolderChange])

  useEffect(() => {
    if (!isUp || !frame) return undefined
    const onKeyDown = (event: KeyboardEvent) => {
      const { altKey, defaultPrevented, repeat, shiftKey, target } = event
      const key = letterOf(event)
      const isUndo = key === 'z'
      // The browser pastes by itself, and would go on while the keys are held down.
      const isPastingOn = key === 'v' && repeat
      if (defaultPrevented || !(isUndo || isPastingOn) || altKey || shiftKey || !event[osConventions().commandKey]) return
      // Without a focused element, key events come from the body, so these count as meant for the
      // page too.
      const isHere = target === document.body || (target instanceof Node && frame.contains(target))
      if (!isHere || isTypingTarget(target)) return
      event.preventDefault()
      // Holding the keys down undoes one step. The repeats are still swallowed, so the browser
      // doesn't act on them.
      if (!repeat) void undoLast(page)
    }
    addEventListener('keydown', onKeyDown)
    return () => removeEventListener('keydown', onKeyDown)
  }, [frame, isUp, page])

  const isFolder = (path: string) => path.endsWith('/') && entryAt(path) !== undefined
  const drops = useFileDrops(page, {
    dropIntoOf: (target) => dropIntoOf(target, { current, isFolder }),
    springFolderOf(target) {
      const row = folderRowAt(target, { isFolder })
      const hostPath = row === null ? undefined : hostPathIn(root, row)
      if (row === null || hostPath === undefined) return null
      const isSprung = maySpring({
        asksFirst: folders.asksFirst(hostPath),
        carried: ownFileDragInAir(),
        carriedPaths: ownDraggedPaths(),
        folder: row,
        hostPath,
        onScreen: current,
        refused: folders.refusalOf(row) !== undefined,
      })
      return isSprung ? row : null
    },
  })

  usePlaceDrops(page, { isUp, maySpringTo: (hostPath) => hostPath !== folderOnScreenPath && !folders.asksFirst(hostPath) })

  // In columns, the look is that of the folder holding the first selected row, or of the one above
  // current when nothing is selected.
  const look = useFolderLook(root, view === 'columns' ? pathParent(selected[0] ?? current) : current, view)

  function inSight(entries: readonly ListingEntry[]): readonly ListingEntry[] {
    const seen = new Set(
      held
        .listing()
        ?.selectedInSight()
        .map(({ path }) => path),
    )
    // Leaves out entries that are selected but out of sight. With a, b and c selected and c out of
    // sight, the entries a, c and d become a and d; d stays because it was never selected.
    const isHidden = new Set(selected).difference(seen)
    return entries.filter(({ path }) => !isHidden.has(path))
  }

  // A root without a host path has no folder on disk to put things in, so the actions that add
  // files are left out of the object altogether.
  const canPut = rootHostPath !== undefined
  const actions: FilesActions = {
    open,
    openSeveral: (entries) => openInTabs({ folderOnScreenPath, hostPathOf }, entries, { behind: false }, { openScreen }),
    rename: ({ path }) => held.listing()?.rename(path),
    duplicate: (entries) => void changes.duplicate(inSight(entries)),
    copyFiles: (entries) => void changes.copyFiles(inSight(entries)),
    cutFiles: (entries) => void changes.cutFiles(inSight(entries)),
    trash: (entries) => void changes.trash(inSight(entries)),
    copyPath: (entries) => void changes.copyPath(entries),
    focusBrowser: () => held.listing()?.focus(),
    ...(canPut && {
      newFolder: () => void changes.newFolder(),
      paste: (into) => pasting.paste(into?.path),
      ...(osConventions().files.moveHereKey && { moveHere: (into) => pasting.moveHere(into?.path) }),
    }),
    ...(isRecents && {
      showInFolder(entry) {
        const hostPath = hostPathOf(entry)
        const holder = hostPath === undefined ? undefined : folderOf(hostPath)
        if (holder !== undefined) arriveAt(holder, listingPathIn(holder, hostPath!))
      },
    }),
  }
  const { onInfoShow, onQuickLook } = props
  const filesPage: FilesPage = {
    root,
    isRecents,
    view,
    current,
    folderOnScreenPath,
    selectedItems,
    selectedItem: selectedItems[0],
    inSight,
    entryAt,
    hostPathOf,
    keptReasonOf,
    sort: look.sort,
    sortBy: (key) => look.keepLook({ ...look, sort: sortChosen(key, look.sort) }),
    actions,
    ...(onInfoShow && { onInfoShow }),
    ...(onQuickLook && {
      onQuickLook(entry) {
        const hostPath = hostPathOf(entry)
        // Finds the element anew at each call, since the listing may have drawn the row again.
        // Escaping lets paths with slashes or spaces stand in the selector without quotes.
        const row = () => frame?.querySelector(`[data-file-system-item=${CSS.escape(entry.path)}]`) ?? null
        if (hostPath !== undefined) onQuickLook(entry, hostPath, row)
      },
    }),
  }

  return {
    arrivals,
    arriveAt,
    /** Handles a click on a place in the sidebar, whose row may disappear with the click. */
    goToPlace: (to: string, { keepsKeyboard }: { keepsKeyboard: boolean }) => {
      // Must come before arriveAt, so that the wish for focus is noted when the next listing
      // mounts. For the same root no new listing is expected, and the current one is focused at
      // once.
      if (!keepsKeyboard && to !== COMPUTER) held.bringKeyboard(to === root)
      arriveAt(to)
    },
    bringTo,
    changes,
    choose,
    dialog,
    drops,
    filesPage,
    folders,
    frame,
    leaveRoot,
    look,
    open,
    pasting,
    rootHostPath,
    setFrame,
    takeListing: held.takeListing,
    onSelectionChange: (lead: ListingEntry | undefined, entries: readonly ListingEntry[], isFollowed: boolean) => {
      if (isSelecting.current) return
      // A change that the person made cancels the awaited rows, while one that merely follows from
      // something else lets the wait go on.
      if (!isFollowed) awaited.current = null
      setPicked({ at: arrivals, rows: entries })
      go({ type: 'select', path: lead?.path ?? null, several: entries.length > 1 })
    },
    onWalk: (path: string, selectThere: string | null) => {
      // The listing has walked by itself, so the count of the page's own navigations stays as it
      // is and the selection is replaced here by hand.
      setPicked({ at: arrivals, rows: selectThere === null ? [] : [{ path: selectThere }] })
      go({ type: 'walk', path, ...(selectThere !== null && { select: selectThere }) })
    },
  }
}

/** The actions of a page, and the page as last rendered. */
function createHeld() {
  let listing: FileSystemHandle | null = null
  let drawn: Omit<PageNow, 'listing'> | undefined
  /** Focus the next listing when it is mounted. */
  let isWanted = false
  // Builds the page at the time of the call, so an action that asks again after waiting gets the
  // newest state and listing. Asking before the first layout effect throws.
  const page = (): PageNow => {
    if (!drawn) throw new Error('The page is not drawn yet')
    return { ...drawn, listing }
  }
  return {
    page,
    changes: createFileChanges(page),
    pasting: createPasting(page),
    drew: (now: Omit<PageNow, 'listing'>) => void (drawn = now),
    /** Called when the tab shows something else. An action that ends later then no longer affects the page. */
    left: () => {
      // Only what navigates, selects or takes the focus is emptied. The rest, such as rereading
      // and asking, still works for an action that is finishing.
      if (drawn)
        drawn = {
          ...drawn,
          choose() {},
          focusBrowser() {},
          go() {},
          endSpring() {},
          select() {},
          selectThere: () => false,
          springInto() {},
          springTo() {},
          walkTo() {},
        }
    },
    listing: () => listing,
    focus() {
      const { activeElement } = document
      // Takes the focus only if nothing has it or it is already within a Files page, so an action
      // that ends late doesn't pull it out of another part of the window.
      const isFree = activeElement === document.body || activeElement?.closest('[data-files-page]')
      if (isFree && !isTypingTarget(activeElement)) listing?.focus()
    },
    /** Focuses the current listing, or the next one once it is mounted. */
    bringKeyboard(isHere: boolean) {
      if (isHere) listing?.focus()
      else isWanted = true
    },
    /** Each root has its own listing. While the old one is still on screen, it keeps the focus. */
    takeListing: (next: FileSystemHandle | null) => {
      // React passes null when the old listing goes. If the focus was inside it, the next one
      // should get it; the ||= keeps a wish already made by bringKeyboard.
      if (!next) isWanted ||= document.activeElement?.closest('[data-files-listing]') != null
      else if (isWanted) {
        isWanted = false
        // Runs once listing below has been set. The method is passed without its object, so it
        // must not depend on this.
        queueMicrotask(next.focus)
      }
      listing = next
    },
  }
}

/** Restores several selected rows when the person returns to this tab. The address only stores the first. */
function useSelectionLeft(root: string, select: string | undefined): () => Awaited | null {
  const store = useStore()
  const tabId = useSurfaceTabId()
  return () => {
    const hostPaths = store.get(tabSurfaceAtom)[tabId ?? '']?.finder?.selected.map(({ path }) => path) ?? []
    const lead = select === undefined ? undefined : hostPathIn(root, select)
    // The remembered rows are used only if there are several and the one in the address is among
    // them. Otherwise they belong to another state of the tab, and the address alone decides.
    const isSame = hostPaths.length > 1 && lead !== undefined && hostPaths.includes(lead)
    return isSame ? { hostPaths, until: Date.now() + LISTED_WITHIN_MS } : null
  }
}

/** Up to this many rows are looked up one by one. Indexing a large folder that changes all the time isn't worth it for a few. */
const FEW = 8

/** Returns a function that finds a row by its listing path. Given the row that was there, it finds the same thing under another name, too. */
function useEntryAt(items: readonly ListingItem[]) {
  return useMemo(() => {
    let asked = 0
    let byPath: Map<string, ListingItem> | undefined
    let byKey: Map<string | undefined, ListingItem> | undefined
    return (path: string, was?: PickedRow): ListingEntry | undefined => {
      // The first eight lookups search the array, and the ninth builds the map that later ones
      // use. The count starts again with each new list of items.
      if (++asked > FEW) byPath ??= new Map(items.map((item) => [item.path, item]))
      const there = byPath ? byPath.get(path) : items.find((one) => one.path === path)
      // The path is empty or now belongs to something else. If a.txt was renamed to b.txt, its key
      // still leads to b.txt, which is returned in its place.
      if (was && was !== there && was.key !== undefined && was.key !== there?.key) {
        byKey ??= new Map(items.map((item) => [item.key, item]))
        const moved = byKey.get(was.key)
        // With another extension, the old version was only put aside.
        if (moved && !(there && extensionOf(path) !== extensionOf(moved.path))) return entryOf(moved)
      }
      return there && entryOf(there)
    }
  }, [items])
}

/** Whether a folder is sorted only by name. Never true in columns, where the neighbouring folders also matter. */
function useIsByName(root: string, folder: string, view: FolderLook['view']): boolean {
  const { group, sort } = useAtomValue(folderLooksAtom)[folderKeyOf(root, folder)] ?? { sort: FIRST_SORT }
  return view !== 'columns' && !group && sort.key === 'name' && sort.direction === 'asc'
}

/** The sort order and grouping of the current folder. In the columns view, all columns share them until the person goes elsewhere. */
function useFolderLook(root: string, folder: string, view: FolderLook['view']) {
  const [looks, setLooks] = useAtom(folderLooksAtom)
  const [, setView] = useAtom(viewAtom)
  const key = folderKeyOf(root, folder)
  const first: FolderLook = { sort: root === RECENTS ? RECENTS_SORT : FIRST_SORT }
  const [shown, setShown] = useState<{ key: string; look: FolderLook }>({ key, look: looks[key] ?? first })
  // In columns, the shown look stays although the key changes with the selection. In other views,
  // a new key brings that folder's stored look, or the first one.
  const look = shown.key === key || view === 'columns' ? shown.look : (looks[key] ?? first)
  // Setting state during the render makes React render again at once, and the matching key then
  // ends it.
  if (shown.key !== key && view !== 'columns') setShown({ key, look })
  const keepLook = (next: { sort: FileSystemSort; group?: FolderLook['group'] | null; view?: FolderLook['view'] }) => {
    const kept: FolderLook = {
      sort: next.sort,
      ...(next.group && { group: next.group }),
      ...((next.view ?? view) && { view: next.view ?? view }),
    }
    // Both are needed: the state changes what is on screen even in columns, and the atom keeps the
    // look for this folder.
    setShown({ key, look: kept })
    setLooks((before) => withLook(before, key, kept))
  }
  return {
    sort: look.sort,
    group: look.group ?? null,
    keepLook,
    keepView(next: NonNullable<FolderLook['view']>) {
      setView(next)
      keepLook({ sort: look.sort, group: look.group, view: next })
    },
  }
}
