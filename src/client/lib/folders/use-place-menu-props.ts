import { fileHref, folderHref } from '../../../shared/screen-routes.ts'
import { useWindow } from '../../components/window/context.ts'
import { togglePinned, usePinnedPlaces } from './computer-places.ts'

/** What the menu of a place on this computer does; it is drawn with the place's name. */
export type PlaceMenuActions = {
  hostPath: string
  /** Absent where no draft can begin. */
  onNewDraft?: () => void
  onOpenInNewTab: () => void
  onOpenInNewWindow: () => void
  /** Only folders can be pinned. */
  pin?: { isPinned: boolean; onToggle: () => void }
}

/** The place menu of any path that stands outside of a listing, such as the parts of an address. */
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
