/*
 * Draws the controls around a code block: a copy button laid over the code, an icon button for
 * toolbars, and the button that folds long code. Toolbar and fold buttons keep no state; the
 * caller passes `pressed` or `isExpanded` and changes it in the callback. What gets copied is
 * `content`, not the drawn children, so a caller can draw only part of the code and still have all
 * of it copied.
 */
import { ChevronDown, ChevronUp, type LucideIcon } from 'lucide-react'
import type { ReactNode, Ref } from 'react'
import { cn } from '../../kit/tools/cn.ts'
import { CopyButton } from '../../kit/ui/copy-button.tsx'
import { Button } from '../../kit/ui/button.tsx'
import { showError } from '../../kit/ui/toast/index.ts'
import { ToolbarTooltip } from '../../kit/ui/toolbar-tooltip.tsx'

const copyText = (text: string) =>
  navigator.clipboard.writeText(text).catch((cause: unknown) => {
    // The error is thrown again after the notice so that the promise given to `onCopy` still
    // rejects. Swallowing it here would make a failed copy look like a success.
    showError('Couldn’t copy the code', { cause })
    throw cause
  })

type CodeWithCopyProps = { children: ReactNode; className?: string; content: string; ref?: Ref<HTMLDivElement> }

/** Code with a copy button that appears on hover and on focus. */
export const CodeWithCopy = ({ children, className, content, ref }: CodeWithCopyProps) => (
  <div className={cn('group/code relative', className)} ref={ref}>
    {children}
    <div className="absolute top-1.5 right-1.5 opacity-0 transition-opacity group-hover/code:opacity-100 has-focus-visible:opacity-100">
      <CopyButton
        className="bg-muted hover:bg-[color-mix(in_oklab,var(--muted),var(--foreground)_8%)]"
        iconSize={14}
        label="Copy code"
        onCopy={() => copyText(content)}
        size="icon-sm"
        tooltip="Copy code"
      />
    </div>
  </div>
)

type BlockToolbarButtonProps = { icon: LucideIcon; label: string; onClick: () => void; pressed?: boolean }

/**
 * Leaving out `pressed` omits `aria-pressed`, which makes this a plain button. A toggle that is
 * off must pass false.
 */
export const BlockToolbarButton = ({ icon: Icon, label, onClick, pressed }: BlockToolbarButtonProps) => (
  <ToolbarTooltip label={label}>
    <Button
      aria-label={label}
      aria-pressed={pressed}
      className="aria-pressed:bg-card"
      onClick={onClick}
      size="icon-sm"
      type="button"
      variant="ghost-toolbar"
    >
      <Icon absoluteStrokeWidth size={12} strokeWidth={1.5} />
    </Button>
  </ToolbarTooltip>
)

type BlockExpandButtonProps = { className?: string; isExpanded: boolean; onToggle: () => void }

/** The button at the end of a long block that expands and folds it. */
export function BlockExpandButton({ className, isExpanded, onToggle }: BlockExpandButtonProps) {
  const Icon = isExpanded ? ChevronUp : ChevronDown
  return (
    <Button
      aria-expanded={isExpanded}
      className={cn('absolute bottom-2 left-1/2 -translate-x-1/2 bg-button aria-expanded:bg-button', className)}
      onClick={onToggle}
      size="xs"
      type="button"
    >
      <Icon absoluteStrokeWidth size={12} strokeWidth={1.5} />
      {isExpanded ? 'Show less' : 'Show more'}
    </Button>
  )
}
