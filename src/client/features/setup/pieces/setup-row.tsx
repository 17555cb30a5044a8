import { Children, type ReactNode } from 'react'
import { cn } from '../../../kit/tools/cn.ts'
import { Button, type ButtonProps } from '../../../kit/ui/button.tsx'

type SetupRowProps = {
  title: ReactNode
  line?: ReactNode
  icon?: ReactNode
  /** The control at the end of the row. */
  end?: ReactNode
  /** Set if the row is in a `SetupRowList`, and so shares its card. */
  inList?: boolean
  /** A state that is fine, but not the one that the page asked for. */
  muted?: boolean
  className?: string
}

/** An item with a description and a button. */
export const SetupRow = ({ className, end, icon, inList = false, line, muted = false, title }: SetupRowProps) => (
  <div
    className={cn(
      'flex items-center gap-3.5',
      inList ? 'min-h-16 w-full max-w-140 px-2 py-2.5' : 'w-full max-w-115 self-center rounded-2xl bg-card p-3 shadow-sm',
      className,
    )}
  >
    {icon && (inList ? icon : <IconWell muted={muted}>{icon}</IconWell>)}
    <div className="min-w-0 flex-1 text-left">
      <div className="text-base font-medium">{title}</div>
      {line && <div className="text-xs text-pretty text-soft-foreground">{line}</div>}
    </div>
    {end}
  </div>
)

export const IconWell = ({ children, className, muted = false }: { children: ReactNode; className?: string; muted?: boolean }) => (
  <span
    className={cn(
      'grid size-9 shrink-0 place-items-center rounded-[11px] [&>svg]:size-5',
      muted ? 'bg-warning-soft text-warning-ink' : 'bg-brand-soft text-brand-ink',
      className,
    )}
  >
    {children}
  </span>
)

/** Rows in a shared card. The lines between them start where the text starts. */
export const SetupRowList = ({ children, className }: { children: ReactNode; className?: string }) => (
  <div className={cn('w-full rounded-2xl bg-card p-1.5 shadow-sm', className)}>
    {Children.toArray(children).map((row, index) => (
      <div
        className={cn('relative', index > 0 && 'before:absolute before:top-0 before:right-2 before:left-16 before:h-px before:bg-border')}
        key={index}
      >
        {row}
      </div>
    ))}
  </div>
)

type SetupRowButtonProps = Pick<ButtonProps, 'aria-label' | 'autoFocus' | 'children' | 'disabled' | 'onClick'> & {
  primary?: boolean
  /** Set if it is the only action of the page. */
  isLarge?: boolean
}

export const SetupRowButton = ({ isLarge = false, primary = false, ...props }: SetupRowButtonProps) => (
  <Button {...props} className={isLarge ? 'h-9 text-sm' : 'h-7.5 px-3 text-xs'} type="button" variant={primary ? 'brand' : 'default'} />
)
