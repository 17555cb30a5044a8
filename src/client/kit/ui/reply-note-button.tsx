import type { ComponentProps } from 'react'
import { cn } from '../tools/cn.ts'
import { Button } from './button.tsx'

/** The button of a note above the reply box. `emphasis` marks the one that leads back into the chat. */
export const ReplyNoteButton = ({ className, emphasis = false, ...props }: ComponentProps<'button'> & { emphasis?: boolean }) => (
  <Button
    type="button"
    {...props}
    className={cn('text-xs', className)}
    data-slot="reply-note-button"
    size="xs"
    variant={emphasis ? 'brand' : 'default'}
  />
)
