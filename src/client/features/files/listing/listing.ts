import type { MouseEvent, RefObject } from 'react'
import { osConventions } from '../../../../shared/os-conventions.ts'
import { getFileType } from '../../../common/file-visuals/file-kinds.ts'
import type { FileSystemProps, HeaderLayout, ListingColumn, ListingEntry, ListingIndex, ListingItem, ListingView } from './contracts.ts'
import { RowElements } from './hooks/row-elements.ts'
import { createPlaceKeeper } from './hooks/place-keeper.ts'
import type { SelectionMode } from './input/row-gestures.ts'
import type { ListingSearch } from '../../../common/files/listing/listed.ts'
import { normalizeFolderPath, pathParent } from '../../../common/files/listing/listing-index.ts'
import { admitPreview, NO_PREVIEWS, type PreviewPool } from '../../../common/files/listing/preview-pool.ts'
import { renamedThings } from '../../../common/files/listing/renamed-things.ts'
import { RENAME_IDLE, type RenameState } from '../../../common/files/listing/rename.ts'
import {
  extendSelected,
  normalizeSelection,
  NOTHING_SELECTED,
  outermost,
  rowAfterRemoving,
  sameSelection,
  selectedPathsOf,
  selectionAfter,
  selectExactly,
  selectOnly,
  toggleSelected,
  type ListingSelection,
} from '../../../common/files/listing/selection.ts'
import type { FileSystemGrouping, FileSystemSort, SortKey } from '../../../common/files/listing/sorting.ts'
import { StageElements } from './pieces/stage-previews.tsx'

/** The display settings that the person has chosen, unless the host controls them. */
export type ListingLook = {
  view: ListingView
  sort: FileSystemSort
  group: FileSystemGrouping | null
  showsHidden: boolean
  listColumns: readonly ListingColumn[]
  listColumnWidths: Readonly<Partial<Record<SortKey, number>>>
  columnWidth: number
}

type ListingState = {
  selection: ListingSelection
  rename: RenameState
  /** The current folder, unless the host controls it. */
  folder: string
  look: ListingLook
  search: ListingSearch
  isSearchOpen: boolean
  /** The header's layout, by the available width. */
  layout: HeaderLayout
  /** The row being renamed, as it was at the start. */
  edited: ListingEntry | undefined
  /** The folder of the first column. */
  columnsFrom: string
  /** The items that `loadChildren` has returned. */
  loaded: readonly ListingItem[]
  loading: ReadonlySet<string>
  previews: PreviewPool
}

/** What the last render has shown. */
type ListingDrawn = {
  props: FileSystemProps
  folder: string
  view: ListingView
  columnsFrom: string
  index: ListingIndex
  showsHidden: boolean
  sort: FileSystemSort
  isHeading: (entry: ListingEntry) => boolean
  focusRow: (path: string) => void
}

const DEFAULT_LOOK: ListingLook = {
  view: 'table',
  sort: { key: 'name', direction: 'asc' },
  group: null,
  showsHidden: false,
  listColumns: ['updatedAt', 'kind', 'size'],
  listColumnWidths: {},
  columnWidth: 220,
}
const STAGE_POOL_SIZE = 6

export const isPicture = ({ contentType, kind, name }: Pick<ListingEntry, 'contentType' | 'kind' | 'name'>): boolean =>
  kind === 'file' && getFileType({ filename: name, mimeType: contentType }) === 'image'

const entryIn = ({ files, folders }: ListingIndex, path: string) => (path.endsWith('/') ? folders.get(path) : files.get(path))

/** The state of a listing and the actions on it. Event handlers read the current state here, whether or not it has been rendered yet. */
export class Listing {
  readonly rowElements = new RowElements()
  readonly root: RefObject<HTMLDivElement | null> = { current: null }
  readonly viewport: RefObject<HTMLDivElement | null> = { current: null }
  readonly stageElements = new StageElements()
  /** Keeps the visible rows in place as others come and go. */
  readonly nav = createPlaceKeeper(this.viewport, {
    edited: () => this.#editedPath(),
    lead: () => this.#state.selection.lead,
  })

  #state: ListingState
  #drawn: ListingDrawn | undefined
  readonly #listeners = new Set<() => void>()
  /** Folders that have been requested, so that none is requested twice. */
  readonly #asked = new Set<string>()
  /** When the person has last selected something, in milliseconds. */
  #chosenAt = Date.now()
  /** A row to scroll to as soon as it is listed. */
  #awaited: string | null

  constructor({ path, select, view }: FileSystemProps) {
    const folder = normalizeFolderPath(path ?? '')
    this.#awaited = select ?? null
    this.#state = {
      selection: selectOnly(select ?? null),
      rename: RENAME_IDLE,
      folder,
      look: DEFAULT_LOOK,
      search: { text: '', kinds: [] },
      isSearchOpen: false,
      layout: 'full',
      edited: undefined,
      columnsFrom: view === 'columns' && select ? pathParent(select) : folder,
      loaded: [],
      loading: new Set(),
      previews: NO_PREVIEWS,
    }
  }

  readonly getState = () => this.#state
  readonly subscribe = (listener: () => void) => {
    this.#listeners.add(listener)
    return () => void this.#listeners.delete(listener)
  }
  update(changed: Partial<ListingState>): void {
    this.#state = { ...this.#state, ...changed }
    for (const listener of this.#listeners) listener()
  }

  /** Only event handlers may read this, because they run after the first render. */
  get drawn(): ListingDrawn {
    if (!this.#drawn) throw new Error('The listing is not drawn yet')
    return this.#drawn
  }

  /** Must be called after each render, before the browser paints. */
  drew(drawn: ListingDrawn): void {
    const before = this.#drawn
    this.#drawn = drawn
    if (before && before.props.arrivals !== drawn.props.arrivals) {
      const select = drawn.props.select ?? null
      this.#awaited = select
      this.update({ columnsFrom: this.#columnsAt(drawn, select), selection: selectOnly(select) })
    } else if (before) {
      // A file that opens or closes beside the listing changes its size.
      if (before.view !== drawn.view || !before.props.openBesidePath !== !drawn.props.openBesidePath)
        this.#awaited = this.#state.selection.lead
      if (before.index !== drawn.index) this.#followThings(before)
      // What was selected before a search may now only be the heading of its results.
      if (before.isHeading !== drawn.isHeading && this.#state.selection.several) this.commit(this.#state.selection)
    }
    // Selecting a folder in the columns view makes it the current folder, but the columns before it stay. The first column therefore
    // identifies the place.
    const place = drawn.view === 'columns' ? drawn.columnsFrom : drawn.folder
    this.nav.standIn(`${drawn.view}:${place}`, drawn.props.scrollOffsets, { isWhole: !drawn.props.isLoading })
    this.#revealAwaited()
    this.keepKeyboard()
  }

  /** What the person has selected, is renaming or looks at stays the same thing when another program gives it another name. */
  #followThings(before: ListingDrawn): void {
    const { folder, focusRow, index, props } = this.drawn
    const { rename, selection } = this.#state
    const renamed = renamedThings(before.index, index, this.#chosenAt)
    // What the person has renamed here is followed once that is done.
    if (rename.phase === 'saving') renamed.delete(rename.path)
    for (const [from, to] of renamed) {
      if (!folder.startsWith(from)) continue
      // If no other folder has taken its name, the host finds out that it's gone, and looks for it.
      if (to !== null && entryIn(index, from)?.key !== undefined) return props.onFolderRenamed?.(from, to)
      renamed.delete(from)
    }
    const pathAfter = (path: string): string | null => {
      for (let at = path; at; at = pathParent(at)) {
        const to = renamed.get(at)
        if (to !== undefined) return to && to + path.slice(at.length)
      }
      return path
    }
    const { lead } = selection
    if (lead === null) return
    const hadKeyboard = document.activeElement === this.rowElements.get(lead)
    const was = entryIn(before.index, lead)
    if (renamed.size) {
      if (rename.phase === 'editing') {
        // Without a row, the name field closes.
        const path = pathAfter(rename.path) ?? ''
        if (path !== rename.path) this.update({ rename: { ...rename, path }, edited: this.entryAt(path) })
      }
      const chosenAt = this.#chosenAt
      if (this.#select(selectionAfter(selection, pathAfter))) this.tellSelection(true)
      this.#chosenAt = chosenAt
    }
    const { lead: now } = this.#state.selection
    if (hadKeyboard && now !== null && now !== lead) focusRow(now)
    if (!props.quickLookOpen || !was) return
    if (now === null) props.onQuickLook?.(was, this.elementOf(lead))
    else if (now === lead && this.lead && this.lead !== was) props.onQuickLookFollow?.(this.lead, this.elementOf(lead))
  }

  /** The first column after navigating. Columns that lead to the selected row stay. */
  #columnsAt({ folder, view }: ListingDrawn, select: string | null): string {
    if (view !== 'columns' || select === null) return folder
    const { columnsFrom } = this.#state
    const holder = pathParent(select)
    return holder.startsWith(columnsFrom) ? columnsFrom : holder
  }

  #revealAwaited(): void {
    if (this.#awaited === null || !this.nav.rows.some(({ path }) => path === this.#awaited)) return
    this.nav.current?.reveal(this.#awaited)
    this.#awaited = null
  }

  entryAt(path: string | null): ListingEntry | undefined {
    return path === null ? undefined : entryIn(this.drawn.index, path)
  }
  get lead(): ListingEntry | undefined {
    return this.entryAt(this.#state.selection.lead)
  }
  /** The leading row, if it is visible. A search or a collapsed folder can hide selected rows. */
  get leadRow(): ListingEntry | undefined {
    const { lead } = this.#state.selection
    return lead === null ? undefined : this.nav.rows.find(({ path }) => path === lead)
  }
  /** In the order in which they were selected. */
  get selected(): readonly ListingEntry[] {
    return selectedPathsOf(this.#state.selection).flatMap((path) => this.entryAt(path) ?? [])
  }
  get selectedInSight(): readonly ListingEntry[] {
    const listed = new Set(this.nav.rows.map(({ path }) => path))
    return this.selected.filter(({ path }) => listed.has(path))
  }
  /** The entries that an action applies to. Hidden ones are left out, and so are those inside a selected folder, which includes them. */
  get picked(): readonly ListingEntry[] {
    return outermost(this.selectedInSight)
  }
  /** The entries that are dragged along with a row. The row itself, or the selected folder that contains it, comes first. */
  draggedWith(row: ListingEntry): readonly ListingEntry[] {
    const { picked, selected } = this
    const holdsRow = ({ path }: ListingEntry) => path === row.path || (path.endsWith('/') && row.path.startsWith(path))
    // If this press has just selected the row, its column may not be the current one yet.
    const first = selected.includes(row) ? picked.find(holdsRow) : undefined
    return first ? [first, ...picked.filter((one) => one !== first)] : [row]
  }

  /** The row to select after these are gone. */
  rowAfter(paths: readonly string[]): string | null {
    const order = this.nav.rows.flatMap(({ path }) => (this.isHeading(path) && !paths.includes(path) ? [] : path))
    const next = rowAfterRemoving(order, paths)
    const { folder, index, view } = this.drawn
    if (next !== null || view !== 'columns' || !paths.includes(folder)) return next
    // In columns, a selected folder is the current one. Without it, the one around is, and is selected if not even hidden files are left.
    const around = pathParent(folder)
    return around && index.children.get(around)?.every(({ path }) => path === folder) ? around : null
  }

  /** In the columns view, the folder that contains the selection. */
  get folderOnScreen(): string {
    const { folder, view } = this.drawn
    const { lead } = this.#state.selection
    return view === 'columns' && lead !== null ? pathParent(lead) : folder
  }

  /** Whether a file is open beside the listing. A single click then opens a folder. */
  get isBesideFile(): boolean {
    return Boolean(this.drawn.props.openBesidePath)
  }
  /** Whether a file is open beside the listing, and what is selected is one picture. Left and Right then go through the pictures. */
  get isOnPicture(): boolean {
    const { openBesidePath } = this.drawn.props
    if (!openBesidePath || selectedPathsOf(this.#state.selection).length > 1) return false
    return isPicture(this.lead ?? { kind: 'file', name: openBesidePath })
  }
  get hasKeyboard(): boolean {
    return this.root.current?.contains(document.activeElement) ?? false
  }

  /** Whether a row is a folder that a search shows only for what it has found inside. */
  isHeading(path: string): boolean {
    const folder = this.drawn.index.folders.get(path)
    return folder !== undefined && this.drawn.isHeading(folder)
  }

  /** Selects one row, whatever it is, or nothing. */
  selectAlone(path: string | null): void {
    if (this.#select(selectOnly(path))) this.tellSelection()
  }
  /**
   * Selects rows by something that can select several. It passes over the headings of what a search has found, because an action on the
   * results would otherwise take the folders around them, with all that is in there.
   */
  commit(next: ListingSelection): void {
    if (this.selectMeanwhile(next)) this.tellSelection()
  }
  /** Like `commit`, for a selection that changes with each frame. It doesn't tell the host: call `tellSelection` at the end. */
  selectMeanwhile(next: ListingSelection): boolean {
    return this.#select(selectionAfter(next, (path) => (this.isHeading(path) ? null : path)))
  }
  #select(next: ListingSelection): boolean {
    const selection = normalizeSelection(next)
    if (sameSelection(selection, this.#state.selection)) return false
    this.#awaited = null
    this.#chosenAt = Date.now()
    this.update({ selection })
    return true
  }
  /** The host's work grows with the number of selected rows. */
  tellSelection(isFollowed = false): void {
    const { onQuickLookFollow, onSelectionChange, quickLookOpen } = this.drawn.props
    const { lead } = this
    onSelectionChange?.(lead, this.selected, isFollowed)
    if (quickLookOpen && lead) onQuickLookFollow?.(lead, this.elementOf(lead.path))
  }

  /** The person has gone to what is selected. */
  chosen(isHeld = false): void {
    this.drawn.props.onChosen?.(selectedPathsOf(this.#state.selection), isHeld)
  }

  /** Selects these rows and scrolls to the first, even if it is listed only later. */
  readonly selectPaths = (paths: readonly string[]): void => {
    if (paths.length > 1) this.commit(selectExactly(this.#state.selection, paths))
    else this.selectAlone(paths[0] ?? null)
    this.#awaited = this.#state.selection.lead
    this.#revealAwaited()
  }
  readonly selectEntry = (entry: ListingEntry | null): void => {
    if (entry) this.selectAndPrefetchEntry(entry)
    else this.selectAlone(null)
  }
  readonly openMenu = (entry: ListingEntry, event: MouseEvent): void => {
    const isSelected = selectedPathsOf(this.#state.selection).includes(entry.path)
    // On a Mac, opening a row's context menu doesn't select the row.
    if (!isSelected && !osConventions().files.macSelection) {
      this.selectAndPrefetchEntry(entry)
      if (this.drawn.props.isPictureBeside) this.chosen()
    }
    this.drawn.props.onItemContextMenu?.(entry, event)
  }

  /** Handles a click with a modifier key. `order` is the order of the rows in the view or column. */
  selectWith(mode: SelectionMode, path: string, order: readonly string[]): void {
    // If the leading row was deleted, the others are still selected.
    const isLeadGone = this.#state.selection.lead !== null && !this.lead
    const selection = isLeadGone
      ? selectExactly(
          NOTHING_SELECTED,
          this.selected.map((entry) => entry.path),
        )
      : this.#state.selection
    const { lead } = selection
    const from = lead ?? (mode === 'extend' && osConventions().files.macSelection ? (order[0] ?? null) : null)
    if (from !== null && !order.includes(from)) return this.selectAlone(path)
    const current = lead === null ? selectOnly(from) : selection
    this.commit(mode === 'extend' ? extendSelected(current, path, order) : toggleSelected(current, path))
  }

  selectAndPrefetchEntry({ kind, path }: ListingEntry): void {
    this.selectAlone(path)
    if (kind === 'folder') this.drawn.props.prefetchChildren?.(path)
  }

  readonly walk = (to: string, select: string | null, keepsColumns = false): void => {
    const path = normalizeFolderPath(to)
    const { props, view } = this.drawn
    const isHeld = props.path !== undefined
    props.scrollOffsets?.delete(`${view}:${path}`)
    this.update({
      ...(!keepsColumns && { columnsFrom: path }),
      ...(!isHeld && { folder: path }),
      isSearchOpen: false,
      search: { text: '', kinds: [] },
    })
    if (isHeld) this.update({ selection: selectOnly(select) })
    else {
      props.onPathChange?.(path)
      this.selectAlone(select)
    }
    this.#awaited = select
    props.onWalk?.(path, select)
    this.loadChildren(path)
  }

  walkToParent(): void {
    const { folderOnScreen: folder } = this
    const { columnsFrom, props, view } = this.drawn
    if (!folder) props.onLeaveRoot?.()
    else if (view === 'columns' && folder !== columnsFrom) {
      // The column that contains it is already on screen.
      this.selectAlone(folder)
      this.standOn(folder)
    } else this.walk(pathParent(folder), folder)
  }

  readonly open = (entry: ListingEntry): void => {
    const { onFileOpen, onOpenSeveral } = this.drawn.props
    const selected = this.selectedInSight
    if (selected.length > 1 && selected.some(({ path }) => path === entry.path)) {
      if (onOpenSeveral) return onOpenSeveral(selected)
      for (const one of selected) if (one.kind === 'file') onFileOpen?.(one)
    } else if (entry.kind === 'folder') this.walk(entry.path, null)
    else onFileOpen?.(entry)
  }

  readonly loadChildren = (path: string): void => {
    const { index, props } = this.drawn
    const { loadChildren } = props
    if (!loadChildren || this.#asked.has(path) || index.children.has(path) || !index.folders.get(path)?.hasChildren) return
    this.#asked.add(path)
    this.update({ loading: new Set(this.#state.loading).add(path) })
    const readAll = async () => {
      let cursor: string | undefined
      do {
        const page = await loadChildren({ path, ...(cursor !== undefined && { cursor }) })
        if (page.items.length) this.update({ loaded: [...this.#state.loaded, ...page.items] })
        cursor = page.next
      } while (cursor !== undefined)
    }
    readAll()
      // The host tells the person why. Opening the folder again will request it again.
      .catch(() => this.#asked.delete(path))
      .finally(() => {
        const loading = new Set(this.#state.loading)
        loading.delete(path)
        this.update({ loading })
      })
  }

  changeLook(changed: Partial<ListingLook>): void {
    this.update({ look: { ...this.#state.look, ...changed } })
  }

  /** Keeps the preview of the file that the gallery now shows large. */
  readonly showInStage = (path: string): void => {
    if (path.endsWith('/')) return
    const previews = admitPreview(this.#state.previews, path, STAGE_POOL_SIZE)
    this.stageElements.keepOnly(previews.paths)
    this.update({ previews })
  }

  elementOf(path: string): () => Element | null {
    return () => this.rowElements.get(path) ?? null
  }

  /** Scrolls to a row and focuses it. */
  standOn(path: string): void {
    this.nav.current?.reveal(path)
    if (!this.drawn.props.quickLookOpen) this.drawn.focusRow(path)
  }

  /** The only row that Tab reaches. */
  get #tabStop(): string | null {
    const { lead } = this.#state.selection
    const { rows } = this.nav
    return lead !== null && rows.some(({ path }) => path === lead) ? lead : (rows[0]?.path ?? null)
  }

  /**
   * Gives the focus to the listing itself while the focused row is scrolled out of view or gone. The listing also takes the place of the
   * row that Tab reaches while that row isn't rendered.
   */
  keepKeyboard(): void {
    const root = this.root.current
    if (!root) return
    const tabStop = this.#tabStop
    const row = tabStop === null ? undefined : this.rowElements.get(tabStop)
    const tabIndex = row ? -1 : 0
    // Rows are measured as they are mounted, and an unnecessary change in between would force a new layout for each.
    if (root.tabIndex !== tabIndex) root.tabIndex = tabIndex
    if (document.activeElement === root && this.#state.rename.phase === 'idle') row?.focus({ preventScroll: true })
  }

  /** Handles focus on the listing itself. */
  onRootFocus(from: EventTarget | null): void {
    if (!this.root.current?.matches(':focus-visible')) return
    // The focus comes from outside of the page, for example when the window is activated again. Don't scroll then.
    if (from === null) this.keepKeyboard()
    else if (this.#tabStop !== null) this.standOn(this.#tabStop)
  }

  readonly focus = (): void => {
    this.root.current?.focus({ preventScroll: true })
    this.keepKeyboard()
    const { lead } = this.#state.selection
    if (lead !== null) this.drawn.focusRow(lead)
  }

  /** Follows rows that appear and disappear while scrolling, without a render of the listing. */
  followRows(): () => void {
    const isTabStop = (path: string) => path === this.#state.selection.lead || path === this.nav.rows[0]?.path
    return this.rowElements.listen({
      onDrawn: (path) => {
        if (isTabStop(path)) this.keepKeyboard()
      },
      onGoing: (path, element) => {
        const hadKeyboard = element.contains(document.activeElement)
        if (!hadKeyboard && !isTabStop(path)) return
        queueMicrotask(() => {
          if (hadKeyboard && document.activeElement === document.body) this.root.current?.focus({ preventScroll: true })
          this.keepKeyboard()
        })
      },
    })
  }

  followSize(): () => void {
    const root = this.root.current
    const measure = () => {
      const width = root?.clientWidth ?? 0
      const layout = width < 360 ? 'minimal' : width < 560 ? 'compact' : 'full'
      if (layout !== this.#state.layout) this.update({ layout })
    }
    // Wait for the next frame, because the controls that come and go are in a row outside that others have measured in this one.
    let frame = 0
    const resized = new ResizeObserver(() => {
      cancelAnimationFrame(frame)
      frame = requestAnimationFrame(measure)
    })
    if (root) resized.observe(root)
    measure()
    return () => {
      cancelAnimationFrame(frame)
      resized.disconnect()
    }
  }

  #editedPath(): string | null {
    const { rename } = this.#state
    return rename.phase === 'editing' || rename.phase === 'saving' ? rename.path : null
  }
}
