import type { MouseEvent, RefObject } from 'react'
import { osConventions } from '../../../shared/os-conventions.ts'
import type { FileSystemProps, HeaderLayout, ListingColumn, ListingEntry, ListingIndex, ListingItem, ListingView } from './contracts.ts'
import { RowElements } from './hooks/row-elements.ts'
import { createPlaceKeeper } from './hooks/place-keeper.ts'
import type { SelectionMode } from './input/row-gestures.ts'
import type { ListingSearch } from './model/listed.ts'
import { normalizeFolderPath, pathParent } from './model/listing-index.ts'
import { admitPreview, NO_PREVIEWS, type PreviewPool } from './model/preview-pool.ts'
import { RENAME_IDLE, type RenameState } from './model/rename.ts'
import {
  extendSelected,
  normalizeSelection,
  NOTHING_SELECTED,
  outermost,
  sameSelection,
  selectedPathsOf,
  selectExactly,
  selectOnly,
  toggleSelected,
  type ListingSelection,
} from './model/selection.ts'
import type { FileSystemGrouping, FileSystemSort, SortKey } from './model/sorting.ts'
import { StageElements } from './pieces/stage-previews.tsx'

/** What the person chose of the look, where the host does not hold it. */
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
  /** The folder on screen, where the host does not hold it. */
  folder: string
  look: ListingLook
  search: ListingSearch
  isSearchOpen: boolean
  /** How much room the header has. */
  layout: HeaderLayout
  /** The row whose name is edited, as it was when that began. */
  edited: ListingEntry | undefined
  /** The folder of the first column. */
  columnsFrom: string
  /** What `loadChildren` brought. */
  loaded: readonly ListingItem[]
  loading: ReadonlySet<string>
  previews: PreviewPool
}

/** What stands on screen, as the last drawing had it. */
type ListingDrawn = {
  props: FileSystemProps
  folder: string
  view: ListingView
  columnsFrom: string
  index: ListingIndex
  showsHidden: boolean
  sort: FileSystemSort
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

/** The state of a listing and what can be done with it. Events read here what holds at this moment, drawn or not. */
export class Listing {
  readonly rowElements = new RowElements()
  readonly root: RefObject<HTMLDivElement | null> = { current: null }
  readonly viewport: RefObject<HTMLDivElement | null> = { current: null }
  readonly stageElements = new StageElements()
  /** The view on screen; as its rows come and go, those that are seen keep their place. */
  readonly nav = createPlaceKeeper(this.viewport, {
    edited: () => this.#editedPath(),
    lead: () => this.#state.selection.lead,
  })

  #state: ListingState
  #drawn: ListingDrawn | undefined
  readonly #listeners = new Set<() => void>()
  /** Folders that were asked for, so that none is asked for twice. */
  readonly #asked = new Set<string>()
  /** A row to bring into view as soon as it is listed. */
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

  /** Only events ask, and they come from what was drawn. */
  get drawn(): ListingDrawn {
    if (!this.#drawn) throw new Error('The listing is not drawn yet')
    return this.#drawn
  }

  /** After each drawing, before it is painted. */
  drew(drawn: ListingDrawn): void {
    const before = this.#drawn
    this.#drawn = drawn
    if (before && before.props.arrivals !== drawn.props.arrivals) {
      const select = drawn.props.select ?? null
      this.#awaited = select
      this.update({ columnsFrom: this.#columnsAt(drawn, select), selection: selectOnly(select) })
    } else if (before && before.view !== drawn.view) this.#awaited = this.#state.selection.lead
    // A folder that is selected in columns is on screen, and those before it stay as they are.
    const place = drawn.view === 'columns' ? drawn.columnsFrom : drawn.folder
    this.nav.standIn(`${drawn.view}:${place}`, drawn.props.scrollOffsets, { isWhole: !drawn.props.isLoading })
    this.#revealAwaited()
    this.keepKeyboard()
  }

  /** The first column after an arrival: those that lead to what is selected stay. */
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
    if (path === null) return undefined
    const { files, folders } = this.drawn.index
    return path.endsWith('/') ? folders.get(path) : files.get(path)
  }
  get lead(): ListingEntry | undefined {
    return this.entryAt(this.#state.selection.lead)
  }
  /** The row that leads, where the person sees it: a search or a folded folder can hide what is selected. */
  get leadRow(): ListingEntry | undefined {
    const { lead } = this.#state.selection
    return lead === null ? undefined : this.nav.rows.find(({ path }) => path === lead)
  }
  /** In the order in which they were picked. */
  get selected(): readonly ListingEntry[] {
    return selectedPathsOf(this.#state.selection).flatMap((path) => this.entryAt(path) ?? [])
  }
  /** Those of them that the person sees. */
  get selectedInSight(): readonly ListingEntry[] {
    const listed = new Set(this.nav.rows.map(({ path }) => path))
    return this.selected.filter(({ path }) => listed.has(path))
  }
  /** What an action is about: nothing that is out of sight, and what lies inside a picked folder goes with it. */
  get picked(): readonly ListingEntry[] {
    return outermost(this.selectedInSight)
  }
  /** What a drag of a row takes along, that row or the picked folder around it first. */
  draggedWith(row: ListingEntry): readonly ListingEntry[] {
    const { picked, selected } = this
    const holdsRow = ({ path }: ListingEntry) => path === row.path || (path.endsWith('/') && row.path.startsWith(path))
    // A row that this very press has picked may stand in a column that is not yet the one in sight.
    const first = selected.includes(row) ? picked.find(holdsRow) : undefined
    return first ? [first, ...picked.filter((one) => one !== first)] : [row]
  }

  /** In columns, the folder that the selection stands in. */
  get folderOnScreen(): string {
    const { folder, view } = this.drawn
    const { lead } = this.#state.selection
    return view === 'columns' && lead !== null ? pathParent(lead) : folder
  }

  /** One click then walks into a folder. */
  get isBesideFile(): boolean {
    return Boolean(this.drawn.props.openBesidePath)
  }
  get hasKeyboard(): boolean {
    return this.root.current?.contains(document.activeElement) ?? false
  }

  commit(next: ListingSelection): void {
    const selection = normalizeSelection(next)
    if (sameSelection(selection, this.#state.selection)) return
    this.#awaited = null
    this.update({ selection })
    const { onQuickLookFollow, onSelectionChange, quickLookOpen } = this.drawn.props
    const { lead } = this
    onSelectionChange?.(lead, this.selected)
    if (quickLookOpen && lead) onQuickLookFollow?.(lead, this.elementOf(lead.path))
  }

  /** The first of them is brought into view, also when it is listed only later. */
  readonly selectPaths = (paths: readonly string[]): void => {
    this.commit(selectExactly(this.#state.selection, paths))
    this.#awaited = this.#state.selection.lead
    this.#revealAwaited()
  }
  /** This entry alone, or nothing. */
  readonly selectEntry = (entry: ListingEntry | null): void => {
    if (entry) this.selectAndPrefetchEntry(entry)
    else this.commit(selectOnly(null))
  }
  readonly openMenu = (entry: ListingEntry, event: MouseEvent): void => {
    const isSelected = selectedPathsOf(this.#state.selection).includes(entry.path)
    // On a Mac the menu is about its row without selecting it.
    if (!isSelected && !osConventions().files.macSelection) this.selectAndPrefetchEntry(entry)
    this.drawn.props.onItemContextMenu?.(entry, event)
  }

  /** A click with a key held, among the rows of one view or column. */
  selectWith(mode: SelectionMode, path: string, order: readonly string[]): void {
    // Where the row that led was deleted, the others are picked still.
    const isLeadGone = this.#state.selection.lead !== null && !this.lead
    const selection = isLeadGone
      ? selectExactly(
          NOTHING_SELECTED,
          this.selected.map((entry) => entry.path),
        )
      : this.#state.selection
    const { lead } = selection
    const from = lead ?? (mode === 'extend' && osConventions().files.macSelection ? (order[0] ?? null) : null)
    if (from !== null && !order.includes(from)) return this.commit(selectOnly(path))
    const current = lead === null ? selectOnly(from) : selection
    this.commit(mode === 'extend' ? extendSelected(current, path, order) : toggleSelected(current, path))
  }

  selectAndPrefetchEntry({ kind, path }: ListingEntry): void {
    this.commit(selectOnly(path))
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
      this.commit(selectOnly(select))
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
      // The column that holds it stands there already.
      this.commit(selectOnly(folder))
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
      // The host tells why. A later walk asks again.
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

  /** Keeps the preview of the file that comes on the gallery's stage. */
  readonly showInStage = (path: string): void => {
    if (path.endsWith('/')) return
    const previews = admitPreview(this.#state.previews, path, STAGE_POOL_SIZE)
    this.stageElements.keepOnly(previews.paths)
    this.update({ previews })
  }

  elementOf(path: string): () => Element | null {
    return () => this.rowElements.get(path) ?? null
  }

  /** Brings a row into view and puts the keyboard on it. */
  standOn(path: string): void {
    this.nav.current?.reveal(path)
    if (!this.drawn.props.quickLookOpen) this.drawn.focusRow(path)
  }

  /** The one row that the Tab key reaches. */
  get #tabStop(): string | null {
    const { lead } = this.#state.selection
    const { rows } = this.nav
    return lead !== null && rows.some(({ path }) => path === lead) ? lead : (rows[0]?.path ?? null)
  }

  /**
   * The listing itself stands in for the row that has the keyboard while that one is scrolled away or gone, and for the row that Tab
   * reaches while it is not drawn.
   */
  keepKeyboard(): void {
    const root = this.root.current
    if (!root) return
    const tabStop = this.#tabStop
    const row = tabStop === null ? undefined : this.rowElements.get(tabStop)
    const tabIndex = row ? -1 : 0
    // Rows are measured as they come: a needless change between them would have the page laid out again for each.
    if (root.tabIndex !== tabIndex) root.tabIndex = tabIndex
    if (document.activeElement === root && this.#state.rename.phase === 'idle') row?.focus({ preventScroll: true })
  }

  /** The keyboard came to the listing itself. */
  onRootFocus(from: EventTarget | null): void {
    if (!this.root.current?.matches(':focus-visible')) return
    // From nowhere, as with a window that comes back, it stays where the person has scrolled to.
    if (from === null) this.keepKeyboard()
    else if (this.#tabStop !== null) this.standOn(this.#tabStop)
  }

  readonly focus = (): void => {
    this.root.current?.focus({ preventScroll: true })
    this.keepKeyboard()
    const { lead } = this.#state.selection
    if (lead !== null) this.drawn.focusRow(lead)
  }

  /** Rows come and go as they are scrolled, without a drawing of the listing. */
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

  /** Follows how wide the listing is. */
  followSize(): () => void {
    const root = this.root.current
    const measure = () => {
      const width = root?.clientWidth ?? 0
      const layout = width < 360 ? 'minimal' : width < 560 ? 'compact' : 'full'
      if (layout !== this.#state.layout) this.update({ layout })
    }
    // With the next frame: the controls that come and go stand outside, in a row that others have measured in this one.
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
