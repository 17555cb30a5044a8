/*
 * Chooses the icon for a tab: that of the first file or folder included in it, otherwise the
 * page's icon or the one its screen defines.
 */
import { Folder } from 'lucide-react'
import type { DraftPath } from '../../../../shared/drafts.ts'
import { nameOfPath } from '../../../../shared/host-path.ts'
import { screenPresentation } from '../../../common/screen-names/window-screens.tsx'
import { FileTypeIcon } from '../../../common/file-visuals/file-type-icon.tsx'
import { TabIcon } from '../../../common/pages/tab-icon.tsx'
import type { WindowTab } from '../../../common/tabs/model/window-tab.ts'
import { includedItemsOf } from './context-item.ts'

/** The icon of a file's type, or of a folder. */
export const ItemMark = ({ item: { kind, path } }: { item: DraftPath }) =>
  kind === 'folder' ? <Folder className="shrink-0 text-muted-foreground" size={16} /> : <FileTypeIcon fileName={nameOfPath(path)} />

/** The icon of what a tab shows. */
export function HeldMark({ tab }: { tab: WindowTab }) {
  // Only the first included item counts. The `?? []` keeps the destructuring from throwing when
  // the tab has no items at all.
  const [item] = includedItemsOf(tab) ?? []
  if (item) return <ItemMark item={item} />
  return tab.kind === 'page' ? <TabIcon url={tab.url} /> : screenPresentation(tab.href).icon
}
