/*
 * Turns a folder's path into a button that shows the folder. The path itself is drawn by
 * `FolderTrail`, and `useShowFolder` supplies the action and its label.
 */
import { nameOf } from '../../../../shared/host-path.ts'
import { cn } from '../../../kit/tools/cn.ts'
import { FolderTrail } from '../../../common/files/trail/folder-trail.tsx'
import { SystemFolderIcon } from '../../../kit/icons/folder-glyph.tsx'
import { useShowFolder } from '../use-show-folder.ts'

/**
 * `allowWrap` lets a long path take several lines, and also aligns the icon to the top so that it
 * stays beside the first one.
 */
type RevealPathProps = { path: string; allowWrap?: boolean; hideIcon?: boolean; className?: string }

/** The path of a folder. A click shows the folder. */
export function RevealPath({ allowWrap = false, className, hideIcon = false, path }: RevealPathProps) {
  // The label isn't visible here. It is read out with the folder's own name instead of the full
  // path.
  const { label, show } = useShowFolder()
  return (
    <button
      aria-label={`${label}: ${nameOf(path)}`}
      className={cn(
        '-mx-1.5 flex max-w-[calc(100%+0.75rem)] min-w-0 gap-1.5 rounded-sm px-1.5 py-0.5 text-left hover:bg-accent active:bg-accent',
        allowWrap ? 'items-start' : 'items-center',
        className,
      )}
      onClick={() => show(path)}
      type="button"
    >
      {!hideIcon && <SystemFolderIcon className="size-4 shrink-0" />}
      <FolderTrail className="min-w-0 flex-1" path={path} wrap={allowWrap} />
    </button>
  )
}
