/*
 * Draws a notice in one of three tones, where a single `variant` decides the colours, the icon and
 * how it is announced. The title and the description are separate parts that `Alert` lays out,
 * together with a button, in one wrapping row.
 */
import type { VariantProps } from 'class-variance-authority'
import { CircleAlert, Info, TriangleAlert } from 'lucide-react'
import type { ComponentProps } from 'react'
import { classVariants, cn } from '../tools/cn.ts'

/**
 * The icon is styled through `>svg`, which matches direct children only, so an icon inside the
 * button keeps its own colour.
 */
const alertVariants = classVariants(
  'flex flex-wrap items-start justify-end gap-2.5 rounded-xl px-3 py-2.5 text-sm [&>svg]:mt-px [&>svg]:shrink-0',
  {
    variants: {
      variant: {
        default: 'bg-muted [&>svg]:text-muted-foreground',
        warning: 'bg-warning-soft [&>svg]:text-warning-ink',
        destructive: 'bg-destructive-soft [&>svg]:text-destructive-ink',
      },
    },
    defaultVariants: { variant: 'default' },
  },
)
/**
 * Needs an entry for every variant above, under the same name.
 */
const ICONS = { default: Info, warning: TriangleAlert, destructive: CircleAlert }

/**
 * Points out something that needs attention, right where it is. Contains a title, an `AlertDescription` and at most one button, in this
 * order.
 */
export function Alert({ children, className, variant, ...props }: ComponentProps<'div'> & VariantProps<typeof alertVariants>) {
  // The variant may be undefined or null, and both give the default icon. The role below is
  // "alert" for destructive notices and "status" for the others, unless the caller passes one.
  const Icon = ICONS[variant ?? 'default']
  return (
    <div
      data-slot="alert"
      role={variant === 'destructive' ? 'alert' : 'status'}
      {...props}
      className={alertVariants({ variant, className })}
    >
      <Icon />
      {children}
    </div>
  )
}

export const AlertTitle = ({ className, ...props }: ComponentProps<'div'>) => (
  <div data-slot="alert-title" {...props} className={cn('font-medium text-foreground', className)} />
)

/**
 * Grows from a basis of 12rem. When less than that is left beside the icon and the title, it moves
 * to a line of its own. Long words may break anywhere, so they don't widen the notice.
 */
export const AlertDescription = ({ className, ...props }: ComponentProps<'div'>) => (
  <div data-slot="alert-description" {...props} className={cn('min-w-0 flex-[1_1_12rem] wrap-anywhere text-soft-foreground', className)} />
)
