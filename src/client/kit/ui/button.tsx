/*
 * Provides the app's button and, separately, its classes, so that other elements can look like
 * one. `Button` turns variant and size into classes and also writes them as data attributes, which
 * lets surrounding parts such as a button group select on them. With `asChild` the same props and
 * classes go to the caller's element.
 */
import { useRender } from '@base-ui/react/use-render'
import type { VariantProps } from 'class-variance-authority'
import type { ComponentProps } from 'react'
import { classVariants } from '../tools/cn.ts'
import { drawnAs } from './primitive.tsx'

/**
 * Shared by the variants without a fill of their own. The background also stays while the button's
 * popup is expanded or its toggle is pressed.
 */
const CLEAR = 'not-disabled:hover:bg-accent not-disabled:active:bg-accent aria-expanded:bg-accent aria-pressed:bg-accent'

/**
 * Hover and press colours are mostly guarded with `not-disabled`, so a disabled button doesn't
 * seem to react. The compound rule dims only ghost buttons of an icon size: `ghost` with `icon` is
 * muted until hovered, while `ghost` with `sm` keeps the normal text colour.
 */
export const buttonVariants = classVariants(
  [
    'inline-flex shrink-0 items-center justify-center font-medium whitespace-nowrap text-foreground select-none',
    'transition-[background-color,color,opacity] disabled:cursor-not-allowed disabled:opacity-50',
    '[&_svg]:pointer-events-none [&_svg]:shrink-0',
  ],
  {
    variants: {
      variant: {
        default:
          'bg-button shadow-sm not-disabled:hover:bg-[color-mix(in_oklab,var(--button),var(--foreground)_4%)] not-disabled:active:bg-[color-mix(in_oklab,var(--button),var(--foreground)_8%)]',
        brand: 'bg-brand text-brand-foreground shadow-xs-soft not-disabled:hover:bg-brand/90 not-disabled:active:bg-brand/80',
        outline: ['inset-ring inset-ring-input', CLEAR],
        secondary: 'bg-secondary not-disabled:hover:bg-secondary/90 not-disabled:active:bg-secondary/80',
        ghost: CLEAR,
        'ghost-toolbar': ['text-muted-foreground aria-expanded:text-foreground aria-pressed:text-foreground', CLEAR],
        destructive:
          'bg-destructive text-destructive-foreground shadow-xs-soft not-disabled:hover:bg-destructive/90 not-disabled:active:bg-destructive/80',
      },
      size: {
        default: 'h-9 gap-1.5 rounded-md px-3.5 text-sm',
        sm: 'h-8 gap-1.5 rounded-md px-3 text-sm',
        xs: 'h-6 gap-1 rounded-sm px-2 text-xs',
        icon: 'size-7 rounded-sm',
        'icon-sm': 'size-6 rounded-sm',
      },
    },
    compoundVariants: [{ variant: 'ghost', size: ['icon', 'icon-sm'], class: 'text-muted-foreground hover:text-foreground' }],
    defaultVariants: { variant: 'default', size: 'default' },
  },
)

/**
 * Variant and size may be left out or null. `Button` then writes "default" into the data
 * attributes, in line with the default variants above.
 */
export type ButtonProps = ComponentProps<'button'> & VariantProps<typeof buttonVariants> & { asChild?: boolean }

/** Inside a form it submits, unless its `type` says otherwise. */
export function Button({ asChild, children, className, ref, size, variant, ...props }: ButtonProps) {
  // Holds an element to render only if the caller's own is to be used. This decides both what is
  // rendered and whether the children are passed on. `data-size` stands before the props and can
  // be overridden by them, unlike `data-slot` and `data-variant`.
  const drawn = drawnAs(asChild, children)
  return useRender({
    // Must be an element, because a tag name would get the type "button".
    render: drawn.render ?? <button />,
    ref,
    props: {
      'data-size': size ?? 'default',
      ...props,
      // Must come after the props, so that a trigger rendered as this button still counts as one of its group's buttons.
      'data-slot': 'button',
      'data-variant': variant ?? 'default',
      className: buttonVariants({ variant, size, className }),
      ...(drawn.render ? {} : { children }),
    },
  })
}
