import { Sparkles, TriangleAlert, X } from 'lucide-react'
import type { MouseEvent } from 'react'
import { cn } from '../../../../kit/tools/cn.ts'
import type { ModelNotice, ModelNoticeAction } from '../../notice/model-notice.ts'
import { ReplyNoteButton } from '../../../../kit/ui/reply-note-button.tsx'
import { ReplyNote } from '../../../../kit/ui/reply-note.tsx'
import { Button } from '../../../../kit/ui/button.tsx'

type ModelNoticeRowProps = {
  className?: string
  notice: ModelNotice
  /** How many sends it has stopped: it says so, and lights up for each. */
  nudge?: number
  onAction: (action: ModelNoticeAction) => void
  onDismiss?: () => void
}

/** The text keeps the focus. */
const keepCaret = (event: MouseEvent) => event.preventDefault()

/** A row above the reply box that says what is wrong with the chat's model, with a button to solve it. */
export function ModelNoticeRow({ className, notice, nudge = 0, onAction, onDismiss }: ModelNoticeRowProps) {
  const { action, detail, dismissible, secondary, text, tone } = notice
  const isOffer = tone === 'offer'
  const Mark = isOffer ? Sparkles : TriangleAlert
  return (
    <ReplyNote
      action={
        <span className="ml-auto flex items-center gap-2">
          {secondary && (
            <ReplyNoteButton onClick={() => onAction(secondary)} onMouseDown={keepCaret}>
              {secondary.label}
            </ReplyNoteButton>
          )}
          {action && (
            <ReplyNoteButton emphasis={secondary !== undefined} onClick={() => onAction(action)} onMouseDown={keepCaret}>
              {action.label}
            </ReplyNoteButton>
          )}
          {dismissible && (
            <Button aria-label="Dismiss" onClick={onDismiss} onMouseDown={keepCaret} size="icon-sm" type="button" variant="ghost">
              <X size={14} />
            </Button>
          )}
        </span>
      }
      // In a narrow box, the buttons wrap below the text.
      className={cn('flex-wrap [&>span:first-child]:basis-48', className)}
      data-slot="model-notice"
      nudge={nudge}
      tone={isOffer ? 'neutral' : 'warn'}
    >
      <span className="flex items-center gap-2 whitespace-normal" title={detail}>
        <Mark className={isOffer ? 'shrink-0 text-brand-ink' : 'shrink-0'} size={14} />
        <span className="line-clamp-2 min-w-0 text-pretty">
          {nudge > 0 && <strong className="font-semibold">Not sent. </strong>}
          {text}
        </span>
      </span>
    </ReplyNote>
  )
}
