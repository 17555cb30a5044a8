import { cn } from '../../../kit/tools/cn.ts'
import { UpdatedPill } from '../viewers/comments/updated-pill.tsx'
import { Button } from '../../../kit/ui/button.tsx'
import { CopyButton } from '../../../kit/ui/copy-button.tsx'
import type { Offscreen } from './offscreen-of.ts'

type UnsavedTextNoteProps = {
  excerpt: string
  /** All of the text, if it may be impossible to put it back here. */
  copied?: string | undefined
  onDiscard: () => void
  /** Undefined if too little was kept to put anything back. */
  onPutBack: (() => void) | undefined
}

/** Shown above a file that was never saved with the person's last edits. */
export const UnsavedTextNote = ({ copied, excerpt, onDiscard, onPutBack }: UnsavedTextNoteProps) => (
  <div className="flex items-center gap-2 border-b border-border bg-brand-soft py-1 pr-2 pl-4 text-xs" role="status">
    <span className="min-w-0 grow truncate">
      {excerpt ? `Your latest text here wasn’t saved: “${excerpt}”` : 'Your last changes here weren’t saved.'}
    </span>
    {copied !== undefined && (
      <CopyButton iconSize={14} onCopy={() => navigator.clipboard.writeText(copied)} size="icon-sm" tooltip="Copy your text" />
    )}
    {onPutBack && (
      <Button onClick={onPutBack} size="xs" variant="outline">
        Put back
      </Button>
    )}
    <Button onClick={onDiscard} size="xs" variant="ghost">
      Discard
    </Button>
  </div>
)

/** Says that another writer changed something out of view, and scrolls there when clicked. */
export const OffscreenPill = ({ onShow, side }: { onShow: () => void; side: Offscreen }) => (
  <div className={cn('pointer-events-none absolute inset-x-0 z-10 flex justify-center', side === 'below' ? 'bottom-4' : 'top-3')}>
    <UpdatedPill direction={side} onClick={onShow} />
  </div>
)
