/*
 * Provides the frame of a tool card and the pieces that go in it: header, section controls, copy
 * buttons, actions and an empty message. Visibility on hover depends on two named groups. ToolCard
 * sets group/card, which CopyButton needs, while ToolCardOverlay needs a positioned ancestor with
 * group/section, such as ToolCardSection. Both copy buttons go through copyText, whose rejection
 * they pass on by returning its promise.
 */
import { Copy } from 'lucide-react'
import type { ReactNode } from 'react'
import { cn } from '../../../../kit/tools/cn.ts'
import { ConfirmedIconButton } from '../../../../kit/ui/confirmed-icon-button.tsx'
import { CopyButton as KitCopyButton } from '../../../../kit/ui/copy-button.tsx'
import { copyText } from './copy-text.ts'

type PieceProps = { children?: ReactNode; className?: string }

/** The frame of a card for a call's result. */
export const ToolCard = ({ children, className }: PieceProps) => (
  <div
    className={cn('group/card relative overflow-clip rounded-2xl border border-border bg-card select-text', className)}
    data-slot="tool-card"
  >
    {children}
  </div>
)

export const ToolCardHeader = ({ children, className }: PieceProps) => (
  <div className={cn('flex min-h-9 items-center gap-2 border-b border-border bg-muted px-3.5 py-1.5', className)}>{children}</div>
)

/** The controls of one section. They use a named group, so that hovering only shows those of that section. */
export const ToolCardOverlay = ({ children }: { children?: ReactNode }) => (
  <div
    className={cn(
      'absolute top-2 right-2 z-1 flex gap-0.5 rounded-sm bg-card opacity-0 transition-opacity duration-200',
      'group-hover/section:opacity-100 has-focus-visible:opacity-100',
    )}
  >
    {children}
  </div>
)

/**
 * Has no hover rule of its own, unlike CopyButton, since the overlay around it fades in and out as
 * a whole.
 */
export const ToolCardCopyButton = ({ text }: { text: string }) => (
  <KitCopyButton iconSize={12} onCopy={() => copyText(text)} size="icon-sm" tooltip="Copy" variant="ghost-toolbar" />
)

/** Copies the content of a whole card. */
export const CopyButton = ({ text }: { text: string }) => (
  <ConfirmedIconButton
    className="size-5 p-0 text-muted-foreground opacity-0 transition-opacity duration-200 group-hover/card:opacity-100 hover:text-foreground focus-visible:opacity-100"
    icon={Copy}
    onClick={() => copyText(text)}
    successTooltip="Copied!"
    tooltip="Copy"
  />
)

export const ToolCardActions = ({ children }: { children?: ReactNode }) => (
  <div className="flex items-center justify-end gap-1 px-3 py-2">{children}</div>
)

/**
 * Brings its own frame, so it stands in place of a card and not inside one.
 */
export const ToolCardEmpty = ({ message }: { message: string }) => (
  <ToolCard>
    <p className="px-3.5 py-2.5 text-xs text-muted-foreground">{message}</p>
  </ToolCard>
)
