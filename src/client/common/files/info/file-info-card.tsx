/*
 * Draws a floating panel that describes the items it is given, with a close button that only calls
 * back to the owner. A single item gets the view for its kind, while none or several share a
 * summary. The panel keeps no state of its own, so it stays on screen until the owner stops
 * rendering it.
 */
import { X } from 'lucide-react'
import { cn } from '../../../kit/tools/cn.ts'
import { IconButton } from '../../../kit/ui/icon-button.tsx'
import type { InfoItem } from './info-item.ts'
import { FileInfo, FolderInfo, SeveralInfo } from './info-views.tsx'

type FileInfoCardProps = {
  items: readonly InfoItem[]
  /** The folder that the person asked about. Other items change with the selection. */
  askedFor?: string
  onClose: () => void
  className?: string
}

/** Information about the selected items, over the right edge of a Files tab. */
export const FileInfoCard = ({ askedFor, className, items, onClose }: FileInfoCardProps) => (
  <aside
    aria-label="Info"
    className={cn(
      'absolute top-3 right-3 z-30 flex max-h-[calc(100%-4rem)] w-74 flex-col overflow-clip rounded-xl bg-popover text-popover-foreground shadow-float-sm',
      className,
    )}
  >
    <Selected askedFor={askedFor} items={items} />
    <IconButton
      className="absolute top-2 right-2 size-6 p-0 text-muted-foreground hover:text-foreground"
      icon={X}
      onClick={onClose}
      tooltip="Close"
    />
  </aside>
)

function Selected({ askedFor, items }: Pick<FileInfoCardProps, 'askedFor' | 'items'>) {
  const [item, ...others] = items
  // With an empty list `item` is undefined, so both an empty selection and one of two or more
  // items end here.
  if (!item || others.length) return <SeveralInfo items={items} />
  const { hostPath, kind } = item
  // The path as key remounts the view when another item is selected. Without it, the preview would
  // keep the thumbnail version that it fixed for the previous file.
  return kind === 'folder' ? (
    <FolderInfo isAskedFor={hostPath === askedFor} item={item} key={hostPath} />
  ) : (
    <FileInfo item={item} key={hostPath} />
  )
}
