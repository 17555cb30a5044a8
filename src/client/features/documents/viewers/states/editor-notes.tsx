import { TriangleAlert } from 'lucide-react'
import type { ReactNode } from 'react'
import { CANT_SAVE_TEXT_FORMAT } from '../../../../common/files/live/file-session.ts'
import type { ReadText } from '../../../../common/files/live/text-files.ts'
import { Button } from '../../../../kit/ui/button.tsx'

export const UNSAVEABLE_TEXT_NOTE = `${CANT_SAVE_TEXT_FORMAT}, so this one opens read only.`
export const MAY_NOT_CHANGE = 'You can read this file, but you don’t have permission to change it.'

/** Why a file that could be read can't be saved, or undefined if it can. */
export const readOnlyNoteOf = ({ isLocked, saveable }: Pick<ReadText, 'isLocked' | 'saveable'>): string | undefined => {
  if (!saveable) return UNSAVEABLE_TEXT_NOTE
  return isLocked && MAY_NOT_CHANGE
}

/** Says above an editor why its file can't be saved. */
export const ReadOnlyNote = ({ children }: { children: ReactNode }) => (
  <div className="border-b border-border px-4 py-1.5 text-xs text-muted-foreground">{children}</div>
)

/** Shown at the bottom of an editor whose last save failed. */
export const SaveFailedPill = ({ onRetry }: { onRetry: () => void }) => (
  <div className="pointer-events-none absolute inset-x-0 bottom-4 z-10 flex justify-center">
    <div
      className="pointer-events-auto flex items-center gap-2 rounded-full bg-popover py-1 pr-1 pl-3 text-sm shadow-md-soft inset-ring inset-ring-border"
      role="alert"
    >
      <TriangleAlert className="size-4 text-warning-ink" />
      Your changes aren’t saved.
      <Button className="rounded-full" onClick={onRetry} size="sm" variant="ghost">
        Try again
      </Button>
    </div>
  </div>
)
