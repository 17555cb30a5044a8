import { nameOf } from '../../../../shared/host-path.ts'
import { osConventions } from '../../../../shared/os-conventions.ts'
import { openMany } from '../../../common/files/open-many/ask-to-open-many.ts'
import type { ListingEntry } from '../listing/contracts.ts'
import type { OutsideTarget } from '../../documents/open-elsewhere/use-open-in-app.ts'
import type { AskedItem, WindowContextValue } from '../../../common/tabs/context.ts'
import type { FilesPage } from '../page/contracts.ts'
import { infoItemOf, tabHrefOf } from './row-facts.ts'

/** The actions of a menu's items. A missing action has no item. */
export type MenuActions = {
  /** The row that the menu belongs to. Without it, the menu is for the current folder. */
  item?: ListingEntry
  /** The selected rows, if the menu belongs to one of several. */
  group?: readonly ListingEntry[]
  /** Why these entries can't be moved or changed. */
  kept?: string

  onOpen?: () => void
  onOpenInNewTab?: () => void
  onOpenInNewWindow?: () => void
  opensOutside?: OutsideTarget
  onShowInFolder?: () => void

  onTrash?: () => void

  onNewFolder?: () => void
  onInfo?: () => void
  onRename?: () => void
  onDuplicate?: () => void
  onQuickLook?: () => void
  onCut?: () => void
  onCopy?: () => void
  paste?: () => void
  moveHere?: () => void
  /** The files that an agent could convert. */
  converts?: readonly string[]
  onNewDraft?: () => void

  onCopyPath?: () => void
  onShowInFileManager?: () => void
  pin?: { isPinned: boolean; onToggle: () => void }
}

export type MenuServices = Pick<WindowContextValue, 'askAbout' | 'openScreen'> & {
  openInNewWindow: (...addresses: readonly string[]) => void
  isPinned: (hostPath: string) => boolean
  togglePinned: (hostPath: string, isPinned: boolean) => unknown
  showInFileManager: (hostPath: string) => void
}

/** The rows that a menu applies to. The menu of one of several selected rows applies to all of them. */
function pickedBy({ inSight, selectedItems }: FilesPage, entry: ListingEntry | undefined): readonly ListingEntry[] {
  if (!entry) return []
  const picked = selectedItems.length > 1 ? inSight(selectedItems) : []
  return picked.length > 1 && picked.some(({ path }) => path === entry.path) ? picked : [entry]
}

/** The actions for a row's menu or, without an entry, for the current folder's. */
export function menuActionsFor(page: FilesPage, entry: ListingEntry | undefined, services: MenuServices): MenuActions {
  const { actions, folderOnScreenPath, onInfoShow } = page
  const picked = pickedBy(page, entry)
  const hostPaths = picked.flatMap((one) => page.hostPathOf(one) ?? [])
  const ask = draftAbout(page, picked, services)
  if (!entry) {
    return {
      ...(actions.newFolder && { onNewFolder: actions.newFolder }),
      ...(actions.paste && { paste: () => actions.paste?.() }),
      ...(actions.moveHere && { moveHere: () => actions.moveHere?.() }),
      ...(ask && { onNewDraft: ask }),
      ...(folderOnScreenPath !== undefined && {
        onCopyPath: () => actions.copyPath([]),
        onShowInFileManager: () => services.showInFileManager(folderOnScreenPath),
      }),
    }
  }
  const kept = page.keptReasonOf(picked)
  const all: MenuActions = {
    item: entry,
    ...(kept && { kept }),
    onOpenInNewTab: () => openInTabs(page, picked, { behind: true }, services),
    onOpenInNewWindow: () => openInWindow(page, picked, services),
    onTrash: () => actions.trash(picked),
    ...(onInfoShow && { onInfo: () => onInfoShow(picked.flatMap((one) => infoItemOf(one, page.hostPathOf(one)))) }),
    onDuplicate: () => actions.duplicate(picked),
    ...(osConventions().files.cutKey && { onCut: () => actions.cutFiles(picked) }),
    onCopy: () => actions.copyFiles(picked),
    ...(picked.every(({ kind }) => kind === 'file') && { converts: hostPaths }),
    ...(ask && { onNewDraft: ask }),
    onCopyPath: () => actions.copyPath(picked),
  }
  if (picked.length > 1) return { ...all, group: picked, onOpen: () => actions.openSeveral(picked) }
  return { ...all, ...actionsForOne(page, entry, services) }
}

/** The actions for the toolbar's menu: those of the folder, and those of the selected rows unless a search hides them. */
export function overflowActionsFor(page: FilesPage, services: MenuServices): MenuActions {
  const ofFolder = menuActionsFor(page, undefined, services)
  const [picked] = page.inSight(page.selectedItems)
  if (!picked) return ofFolder
  // This action would show the folder instead of the selected rows.
  const { onShowInFileManager: _, ...around } = ofFolder
  return { ...around, ...menuActionsFor(page, picked, services) }
}

function actionsForOne(page: FilesPage, entry: ListingEntry, services: MenuServices): MenuActions {
  const { isPinned, showInFileManager, togglePinned } = services
  const { actions, onQuickLook } = page
  const hostPath = page.hostPathOf(entry)
  const isFolder = entry.kind === 'folder'
  return {
    onOpen: () => actions.open(entry),
    onRename: () => actions.rename(entry),
    ...(onQuickLook && { onQuickLook: () => onQuickLook(entry) }),
    ...(isFolder && actions.paste && { paste: () => actions.paste?.(entry) }),
    ...(isFolder && actions.moveHere && { moveHere: () => actions.moveHere?.(entry) }),
    ...(actions.showInFolder && { onShowInFolder: () => actions.showInFolder?.(entry) }),
    ...(hostPath !== undefined && {
      opensOutside: { hostPath },
      onShowInFileManager: () => showInFileManager(hostPath),
      ...(isFolder && { pin: { isPinned: isPinned(hostPath), onToggle: () => void togglePinned(hostPath, isPinned(hostPath)) } }),
    }),
  }
}

/** Returns a function that starts a draft about the selected rows or the current folder. Undefined if no draft can be started. */
export function draftAbout(
  { folderOnScreenPath, hostPathOf }: FilesPage,
  picked: readonly ListingEntry[],
  { askAbout }: Pick<MenuServices, 'askAbout'>,
): (() => void) | undefined {
  const items = picked.flatMap((entry): AskedItem[] => {
    const path = hostPathOf(entry)
    return path === undefined ? [] : [{ kind: entry.kind, path }]
  })
  if (!items.length && folderOnScreenPath !== undefined) items.push({ kind: 'folder', path: folderOnScreenPath })
  return askAbout && items.length ? () => askAbout(items) : undefined
}

/** What the Ask button says it will ask about. */
export function askTitle({ folderOnScreenPath, hostPathOf, inSight, selectedItems }: FilesPage): string {
  const picked = inSight(selectedItems)
  if (picked.length > 1) return `Ask about “${picked.length} items”`
  const path = picked.map(hostPathOf)[0] ?? folderOnScreenPath
  return `Ask about “${path === undefined ? 'this folder' : nameOf(path)}”`
}

type RowPlaces = Pick<FilesPage, 'folderOnScreenPath' | 'hostPathOf'>

/** Opens the addresses of the rows, unless they are many and the person doesn't want that. */
function openRows(
  { folderOnScreenPath, hostPathOf }: RowPlaces,
  entries: readonly ListingEntry[],
  open: (hrefs: readonly string[]) => void,
): void {
  const hrefs = entries.flatMap((entry) => {
    const hostPath = hostPathOf(entry)
    return hostPath === undefined ? [] : [tabHrefOf(entry, hostPath, folderOnScreenPath)]
  })
  if (hrefs.length) openMany(hrefs.length, () => open(hrefs))
}

/** Opens a tab for each row, in order. Shows the first one, unless all should open in the background. */
export function openInTabs(
  page: RowPlaces,
  entries: readonly ListingEntry[],
  { behind }: { behind: boolean },
  { openScreen }: Pick<MenuServices, 'openScreen'>,
): void {
  openRows(page, entries, (hrefs) => hrefs.forEach((href, index) => openScreen(href, { newTab: true, behind: behind || index > 0 })))
}

/** Opens one new window with a tab for each row. */
function openInWindow(page: RowPlaces, entries: readonly ListingEntry[], { openInNewWindow }: Pick<MenuServices, 'openInNewWindow'>) {
  openRows(page, entries, (hrefs) => openInNewWindow(...hrefs))
}
