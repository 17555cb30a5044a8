import { FolderMinus } from 'lucide-react'
import type { DataPart } from '@tesselwick/workspace/lib/session-message/part.ts'
import { folderLabel } from '../../../../../shared/host-path.ts'
import { PathTooltip } from '../../../../common/files/trail/path-tooltip.tsx'

/** Names the folders that the agent can no longer reach from this message on. Added folders already show as a chip or on a card. */
export function FolderChangesNote({ part: { data } }: { part: DataPart<'folderChanges'> }) {
  const { removed } = data
  if (!removed.length) return null
  return (
    <PathTooltip path={removed.map(({ path }) => path)}>
      <p className="flex max-w-[80%] items-center gap-1.5 self-end text-xs text-muted-foreground select-none" data-slot="folder-changes">
        <FolderMinus absoluteStrokeWidth aria-hidden className="shrink-0" size={14} strokeWidth={1.5} />
        <span className="truncate">Removed {removed.length === 1 ? folderLabel(removed[0].path) : `${removed.length} folders`}</span>
      </p>
    </PathTooltip>
  )
}
