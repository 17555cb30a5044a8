import { SCHEMES } from '@tesselwick/shared/app-links.ts'
import { EDIT_ACTIONS, type EditAction, type MenuRow } from './menus.ts'

/** What was under the pointer at a right click. Missing texts are empty. */
export type ContextMenuParameters = {
  linkURL: string
  /** "image", "video" or another type. */
  mediaType: string
  srcURL: string
  isEditable: boolean
  selectionText: string
  /** A document viewer has a selection that the page doesn't know about. */
  canCopy?: boolean
}

/** What a menu row asks the window to do, by its id. The page handles the editing rows itself. */
export type ContextMenuAction = 'openLink' | 'openLinkInNewTab' | 'copyLink' | 'saveMedia' | 'copyImage' | 'inspect'

const COPYABLE: ReadonlySet<string> = new Set(['http:', 'https:', 'mailto:', 'tel:', 'file:', ...SCHEMES])
const EDIT_LABELS: Record<EditAction, string> = {
  undo: 'Undo',
  redo: 'Redo',
  cut: 'Cut',
  copy: 'Copy',
  paste: 'Paste',
  selectAll: 'Select All',
}

const row = (id: ContextMenuAction, label: string): MenuRow => ({ type: 'row', id, label })

/**
 * Returns the context menu of a window's page, each time that it opens. `opensLinks`: the window has tabs in which links can open.
 * `spelling` has the rows for a misspelled word.
 */
export function contextMenuRows(
  parameters: ContextMenuParameters,
  { opensLinks, isDeveloperMode, spelling = [] }: { opensLinks: boolean; isDeveloperMode: boolean; spelling?: readonly MenuRow[][] },
): MenuRow[] {
  const { canCopy = false, isEditable, linkURL, mediaType, selectionText, srcURL } = parameters
  const isOffered = (edit: EditAction) =>
    isEditable || (canCopy && edit === 'copy') || (selectionText !== '' && (edit === 'copy' || edit === 'selectAll'))
  const groups: MenuRow[][] = [
    [
      ...(linkURL && opensLinks ? [row('openLink', 'Open Link')] : []),
      ...(linkURL && opensLinks ? [row('openLinkInNewTab', 'Open Link in New Tab')] : []),
      ...(COPYABLE.has(URL.parse(linkURL)?.protocol ?? '') ? [row('copyLink', 'Copy Link')] : []),
      ...getSaveMediaAsItems(parameters),
      ...(mediaType === 'image' && srcURL ? [row('copyImage', 'Copy Image')] : []),
    ],
    ...spelling,
    EDIT_ACTIONS.filter(isOffered).map((edit) => ({ type: 'row', id: edit, label: EDIT_LABELS[edit], edit })),
    isDeveloperMode ? [row('inspect', 'Inspect Element')] : [],
  ]
  return groups.filter((group) => group.length).flatMap((group, index) => (index ? [{ type: 'separator' } as const, ...group] : group))
}

function getSaveMediaAsItems({ mediaType, srcURL }: Pick<ContextMenuParameters, 'mediaType' | 'srcURL'>): MenuRow[] {
  if (!srcURL || (mediaType !== 'image' && mediaType !== 'video')) return []
  return [row('saveMedia', mediaType === 'image' ? 'Save Image As…' : 'Save Video As…')]
}
