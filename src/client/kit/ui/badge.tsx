/*
 * Draws a small pill as a `span`, or as the caller's own element with `asChild`. The classes come
 * from the variant, and `useRender` joins them with the element, the ref and the remaining props.
 */
import { useRender } from '@base-ui/react/use-render'
import type { VariantProps } from 'class-variance-authority'
import type { ComponentProps } from 'react'
import { classVariants } from '../tools/cn.ts'
import { drawnAs, type AsChild } from './primitive.tsx'

/**
 * The `[a&]` rules match only when the badge itself is a link, so a plain badge doesn't react to
 * the pointer.
 */
const badgeVariants = classVariants(
  'inline-flex h-4.5 w-fit shrink-0 items-center justify-center gap-1 rounded-full px-1.5 text-2xs font-medium whitespace-nowrap tabular-nums [&_svg]:pointer-events-none [&_svg]:size-3',
  {
    variants: {
      variant: {
        secondary: 'bg-secondary text-soft-foreground [a&]:hover:bg-secondary/90',
        outline: 'text-soft-foreground inset-ring inset-ring-border [a&]:hover:bg-accent',
        destructive: 'bg-destructive text-destructive-foreground [a&]:hover:bg-destructive/90',
      },
    },
    defaultVariants: { variant: 'secondary' },
  },
)

export function Badge({
  asChild,
  children,
  className,
  ref,
  variant,
  ...props
}: ComponentProps<'span'> & VariantProps<typeof badgeVariants> & AsChild) {
  // Without an element to render, the default tag is used and the children are passed as props.
  // Otherwise they are left out of the props.
  const drawn = drawnAs(asChild, children)
  return useRender({
    render: drawn.render,
    defaultTagName: 'span',
    ref,
    props: { 'data-slot': 'badge', ...props, className: badgeVariants({ variant, className }), ...(drawn.render ? {} : { children }) },
  })
}
