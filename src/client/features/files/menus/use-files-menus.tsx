/*
 * Supplies the menus around a Files listing, the toolbar's ask button and the handling of middle
 * clicks. Page state and window functions are combined with `services`, from which the helpers in
 * `menu-actions.ts` derive what can be done with a row or the folder. A chosen action that takes
 * the focus is parked in a ref and runs in `onClosed`, once the listing has the focus again.
 */
import { useRef, type MouseEvent } from 'react'
import { togglePinned, usePinnedPlaces } from '../../../common/files/folders/computer-places.ts'
import { AskButton } from '../../documents/viewers/registry/file-comment-button.tsx'
import { showInFileManager } from '../../../common/files/trail/show-in-folder.ts'
import { useStripActions } from '../../../common/tabs/app-tabs/use-app-tabs.ts'
import { useWindow } from '../../../common/tabs/context.ts'
import type { FilesMenus, FilesPage } from '../page/contracts.ts'
import { FolderMenu, FolderOverflowMenu } from './folder-menu.tsx'
import { askTitle, draftAbout, menuActionsFor, overflowActionsFor, type MenuActions, type MenuServices } from './menu-actions.ts'
import { PlaceMenu, placeMenuOf } from './place-menu.tsx'
import { stageOf } from './stage-picture.tsx'

const MIDDLE_BUTTON = 1
/** These actions open something that takes the focus, so they run after the menu has closed and returned it. */
const AFTER_CLOSING = ['onNewFolder', 'onQuickLook', 'onRename'] as const satisfies readonly (keyof MenuActions)[]

/** Computed when shown, because the toolbar doesn't render when the visible rows change. */
const AskTitle = ({ page }: { page: FilesPage }) => askTitle(page)

export function useFilesMenus(page: FilesPage): FilesMenus {
  const { actions, isRecents, selectedItem, selectedItems, sort, sortBy } = page
  const { askAbout, openScreen } = useWindow()
  const { openInNewWindow } = useStripActions()
  const pinned = usePinnedPlaces()
  const services: MenuServices = {
    askAbout,
    isPinned: (hostPath) => pinned.some(({ path }) => path === hostPath),
    openInNewWindow,
    openScreen,
    showInFileManager,
    togglePinned,
  }

  // A ref, because the choice must survive until the menu closes, even across renders, without
  // causing one.
  const chosen = useRef<() => void>(undefined)
  const onClosed = () => {
    // The listing is focused first. The other way round, this call would take the focus away from
    // what the action has just opened, such as a name field.
    actions.focusBrowser()
    chosen.current?.()
    // Cleared so that closing the next menu without a choice doesn't repeat this action.
    chosen.current = undefined
  }
  function afterClosing(given: MenuActions): MenuActions {
    // Absent actions stay absent. If `onRename` and `onNewDraft` are given, `onRename` becomes a
    // function that only stores the real one, and `onNewDraft` still runs at once.
    const late = AFTER_CLOSING.flatMap((name) => (given[name] ? [[name, () => void (chosen.current = given[name])]] : []))
    return { ...given, ...Object.fromEntries(late) }
  }

  const canAsk = draftAbout(page, selectedItems, services) !== undefined
  // Asked without an entry, so these are the actions of the folder itself. Here they only decide
  // whether the overflow menu exists, which computes its own actions through `actionsNow`.
  const { onNewDraft, onNewFolder, paste } = menuActionsFor(page, undefined, services)
  return {
    contextMenu: (entry) => (
      <FolderMenu
        actions={afterClosing(menuActionsFor(page, entry, services))}
        isRecents={isRecents}
        onClosed={onClosed}
        onSortKey={sortBy}
        sort={sort}
      />
    ),
    placeMenu: ({ name, ...place }) => (
      <PlaceMenu
        name={name}
        {...placeMenuOf(place, {
          askAbout,
          openInNewTab: (href) => openScreen(href, { newTab: true, behind: true }),
          openInNewWindow: (href) => openInNewWindow(href),
          unpin: (hostPath) => void togglePinned(hostPath, true),
        })}
      />
    ),
    ask: canAsk && <AskButton onAsk={() => draftAbout(page, page.inSight(selectedItems), services)?.()} title={<AskTitle page={page} />} />,
    overflow: (selectedItem ?? onNewDraft ?? onNewFolder ?? paste) && (
      <FolderOverflowMenu actionsNow={() => afterClosing(overflowActionsFor(page, services))} onClosed={onClosed} />
    ),
    onAuxClick(event: MouseEvent) {
      // The browser also sends `auxclick` for the right button, which must not open a tab.
      if (event.button !== MIDDLE_BUTTON || !(event.target instanceof Element)) return
      const path = event.target.closest('[data-file-system-item]')?.getAttribute('data-file-system-item')
      const entry = path ? page.entryAt(path) : undefined
      if (!entry) return
      // Reached only for a known row, so a middle click elsewhere keeps the browser's own
      // behaviour.
      event.preventDefault()
      menuActionsFor(page, entry, services).onOpenInNewTab?.()
    },
    stageOf: (entry) => stageOf(entry, page.hostPathOf(entry)),
  }
}
