import { Toggle as Primitive } from '@base-ui/react/toggle'
import type { VariantProps } from 'class-variance-authority'
import { classVariants, cn } from '../tools/cn.ts'
import type { PartProps } from './primitive.tsx'

/** The classes shared by toggles and toolbar buttons. */
const CHROME = [
  'inline-flex shrink-0 items-center justify-center gap-2 rounded-md text-sm font-medium whitespace-nowrap transition-colors select-none',
  'disabled:cursor-not-allowed disabled:opacity-50 aria-invalid:inset-ring-destructive [&_svg]:pointer-events-none [&_svg]:shrink-0',
]
/** Toolbars have little space, so the focus ring is inside the button. */
const TOOLBAR = 'text-muted-foreground -outline-offset-3 not-disabled:hover:bg-foreground/7 not-disabled:active:bg-foreground/7'
const PRESSED = 'bg-accent text-accent-foreground not-disabled:hover:bg-accent not-disabled:active:bg-accent'

const toggleVariants = classVariants(
  [...CHROME, 'aria-pressed:bg-accent aria-pressed:text-accent-foreground aria-pressed:not-disabled:active:bg-accent/90'],
  {
    variants: {
      variant: {
        default: 'not-disabled:hover:bg-accent',
        outline: 'inset-ring inset-ring-input not-disabled:hover:bg-accent',
        toolbar: [TOOLBAR, 'aria-pressed:not-disabled:hover:bg-accent'],
      },
      size: { default: 'h-9 min-w-9 px-2', sm: 'h-8 min-w-8 px-1.5', lg: 'h-10 min-w-10 px-2.5' },
    },
    defaultVariants: { variant: 'default', size: 'default' },
  },
)

export const Toggle = ({ className, size, variant, ...props }: PartProps<typeof Primitive> & VariantProps<typeof toggleVariants>) => (
  <Primitive data-slot="toggle" {...props} className={toggleVariants({ variant, size, className })} />
)

/**
 * The classes for toolbar buttons that aren't toggles, such as one that opens a menu, shows a sidebar or moves a view to its own window.
 */
export function toolbarClassName({ className, pressed }: { className?: string; pressed?: boolean } = {}): string {
  return cn(CHROME, TOOLBAR, 'aria-expanded:bg-accent aria-expanded:text-accent-foreground', pressed && PRESSED, className)
}
