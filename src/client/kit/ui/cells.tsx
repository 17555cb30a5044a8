/*
 * Holds the building blocks of a dense strip of cells and of the panels that open above it. `Fact`
 * and `StripButton` share one cell style, `StripPopover` frames a panel, and the heading, section,
 * row and pair parts fill it. Apart from the copy button, which briefly confirms a copy, the parts
 * keep no state and draw just what they are given.
 */
import { Check, Copy } from 'lucide-react'
import type { ComponentProps, ReactNode } from 'react'
import { useTimedFlag } from '../hooks/use-timed-flag.ts'
import { cn } from '../tools/cn.ts'
import { Button } from './button.tsx'
import { PopoverContent } from './popover.tsx'

/**
 * The hover colour needs an enabled button. A `Fact` without `onClick` is disabled, so it stays
 * plain under the pointer.
 */
export const CELL_CLASS =
  'flex h-full min-w-0 items-center gap-1.5 px-2 whitespace-nowrap not-disabled:hover:bg-developer/12 aria-expanded:bg-developer/12 [&_svg]:shrink-0'

/**
 * The button's own `value` is taken out, because here it can be any node and is shown instead of
 * being set as an attribute.
 */
type FactProps = Omit<ComponentProps<'button'>, 'value'> & { label: string; value: ReactNode }

/** A dim label and its value. Clickable only with `onClick`. */
export const Fact = ({ className, label, onClick, value, ...props }: FactProps) => (
  <button {...props} className={cn(CELL_CLASS, className)} disabled={!onClick} onClick={onClick} type="button">
    <span className="opacity-65">{label}</span>
    <span className="truncate">{value}</span>
  </button>
)

/**
 * The type comes after the props, so this can't submit a form, whatever is passed.
 */
export const StripButton = ({ className, ...props }: ComponentProps<'button'>) => (
  <button {...props} className={cn(CELL_CLASS, 'opacity-80 hover:opacity-100', className)} type="button" />
)

/** A panel above the cell that opened it. */
export const StripPopover = ({ align, className, ...props }: ComponentProps<typeof PopoverContent> & { align: 'start' | 'end' }) => (
  <PopoverContent
    {...props}
    align={align}
    alignOffset={align === 'start' ? 8 : 0}
    className={cn('p-0 font-mono text-2xs select-text', className)}
    side="top"
  />
)

/**
 * The title takes the free width and is cut off when it is too long, so `end` keeps its size at
 * the right edge.
 */
export const StripHeading = ({ end, title }: { title: string; end?: ReactNode }) => (
  <div className="flex h-9 shrink-0 items-center gap-2 border-b border-border px-3 font-sans text-sm font-medium select-none">
    <span className="min-w-0 flex-1 truncate">{title}</span>
    {end}
  </div>
)

/**
 * The label can't be selected, so that selecting across a section picks up its content alone.
 */
export const Section = ({ children, label }: { children: ReactNode; label: string }) => (
  <section className="grid grid-cols-1 gap-1 font-mono text-2xs">
    <h3 className="text-muted-foreground select-none">{label}</h3>
    {children}
  </section>
)

/**
 * Only the name is shortened when space is tight. The file always stays whole.
 */
export const FrameRow = ({ dim, file, name }: { name: string; file: string; dim?: boolean }) => (
  <div className={cn('flex gap-3', dim && 'text-muted-foreground')}>
    <span className="min-w-0 flex-1 truncate">{name}</span>
    <span className="shrink-0">{file}</span>
  </div>
)

/** A list of names and values. */
export const Pairs = ({ pairs }: { pairs: Readonly<Record<string, ReactNode>> }) => (
  <dl className="grid grid-cols-[auto_minmax(0,1fr)] gap-x-3">
    {Object.entries(pairs).map(([name, value]) => (
      <div className="contents" key={name}>
        <dt className="text-muted-foreground">{name}</dt>
        <dd className="break-all whitespace-pre-wrap">{value}</dd>
      </div>
    ))}
  </dl>
)

/**
 * `onCopy` does the copying itself. Its promise has to settle only once that is done, since the
 * confirmation waits for it.
 */
type CopyLabelButtonProps = { label: string; onCopy: () => Promise<unknown>; variant: ComponentProps<typeof Button>['variant'] }

export function CopyLabelButton({ label, onCopy, variant }: CopyLabelButtonProps) {
  // While the flag is active, both the icon and the label show the confirmation.
  const { active, trigger } = useTimedFlag()
  const Glyph = active ? Check : Copy
  // Errors aren't caught here, because the window logs them.
  const copy = async () => {
    // Must be awaited before the flag is set. If copying fails, the next line is skipped and the
    // button never claims "Copied".
    await onCopy()
    trigger()
  }
  return (
    <Button onClick={() => void copy()} size="xs" type="button" variant={variant}>
      <Glyph size={12} />
      {active ? 'Copied' : label}
    </Button>
  )
}
