import { fileHref, folderHref } from '../../../../shared/screen-routes.ts'
import { useWindow } from '../../tabs/context.ts'
import { togglePinned, usePinnedPlaces } from './computer-places.ts'

/** The actions in the menu of a place on this computer. The menu is rendered next to the place's name. */
export type PlaceMenuActions = {
  hostPath: string
  /** Missing if no draft can be started here. */
  onNewDraft?: () => void
  onOpenInNewTab: () => void
  onOpenInNewWindow: () => void
  /** Only folders can be pinned. */
  pin?: { isPinned: boolean; onToggle: () => void }
}

/** Returns the menu for any path outside of a listing, such as a part of an address. */
export function usePlaceMenuProps(): (hostPath: string, kind: 'file' | 'folder') => PlaceMenuActions {
  const { askAbout, openScreen } = useWindow()
  const pinned = usePinnedPlaces()
  return (hostPath, kind) => {
    const href = kind === 'folder' ? folderHref(hostPath) : fileHref(hostPath)
    const isPinned = pinned.some(({ path }) => path === hostPath)
    return {
      hostPath,
      ...(askAbout && { onNewDraft: () => askAbout([{ kind, path: hostPath }]) }),
      onOpenInNewTab: () => openScreen(href, { newTab: true, behind: true }),
      onOpenInNewWindow: () => openScreen(href, { newWindow: true }),
      ...(kind === 'folder' && { pin: { isPinned, onToggle: () => void togglePinned(hostPath, isPinned) } }),
    }
  }
}
