/*
 * Combines an input with text, icons or buttons so that they look and act like one field.
 * InputGroup draws the shared frame and reads the state of its children through CSS "has"
 * selectors on data-slot and data-align, without any React state. The addons and the input must
 * therefore set these attributes as expected. A click on an addon is passed on to the input,
 * except when it hits a button.
 */
import type { ComponentProps, MouseEvent } from 'react'
import { classVariants, cn } from '../tools/cn.ts'
import { Button, type ButtonProps } from './button.tsx'
import { fieldLook, Input } from './input.tsx'

/** A text field that contains further text, icons or buttons. The focus ring goes around all of it. */
export const InputGroup = ({ className, ...props }: ComponentProps<'div'>) => (
  <div
    data-slot="input-group"
    role="group"
    {...props}
    className={cn(
      fieldLook('group/input-group relative flex h-9 items-center'),
      'has-[textarea]:h-auto has-[>[data-align^=block]]:h-auto has-[>[data-align^=block]]:flex-col',
      'has-[[data-slot=input-group-control]:focus-visible]:outline-3 has-[[data-slot=input-group-control]:focus-visible]:outline-ring/50',
      'has-[[data-slot][aria-invalid=true]]:inset-ring-destructive has-[[data-slot][aria-invalid=true]]:outline-destructive/50',
      className,
    )}
  />
)

/**
 * The order classes place an addon by its align value, wherever it stands in the markup. The block
 * values take the full width, and InputGroup switches to a column when it finds one among its
 * direct children.
 */
const addon = classVariants(
  [
    'flex h-auto cursor-text items-center justify-center gap-2 py-1.5 text-sm font-medium text-muted-foreground select-none',
    'group-data-[disabled=true]/input-group:opacity-50 [&_svg]:pointer-events-none',
  ],
  {
    variants: {
      align: {
        'inline-start': 'order-first pl-2.5',
        'inline-end': 'order-last pr-2.5 has-[>button]:pr-1.5',
        'block-start': 'order-first w-full justify-start px-2.5 pt-2.5',
        'block-end': 'order-last w-full justify-start px-2.5 pb-2.5',
      },
    },
    defaultVariants: { align: 'inline-start' },
  },
)
type AddonProps = ComponentProps<'div'> & { align?: 'inline-start' | 'inline-end' | 'block-start' | 'block-end' }

export function InputGroupAddon({ align = 'inline-start', className, onClick, ...props }: AddonProps) {
  return (
    // A click next to the text focuses the field. This isn't needed for the keyboard, which reaches the field directly.
    <div
      data-align={align}
      data-slot="input-group-addon"
      role="group"
      {...props}
      className={addon({ align, className })}
      onClick={(event) => {
        // The caller's handler runs first, so the field has the focus in the end even if that
        // handler moved it elsewhere.
        onClick?.(event)
        focusField(event)
      }}
    />
  )
}

function focusField({ currentTarget, target }: MouseEvent<HTMLElement>) {
  // Looks upwards from the clicked element, so an icon inside a button counts as the button too.
  if (target instanceof Element && target.closest('button')) return
  // Searches from the addon's parent, so an addon has to be a direct child of the element that
  // contains the input. The first input found gets the focus.
  currentTarget.parentElement?.querySelector('input')?.focus()
}

/**
 * These sizes belong to the group's buttons and are applied as classes. They are not handed to
 * Button as its size, only recorded in data-size.
 */
const SIZES = {
  xs: 'h-6 gap-1 rounded-sm px-2 text-xs',
  sm: 'h-8 gap-1.5 rounded-md px-2.5 text-sm',
  'icon-xs': 'size-6 rounded-sm p-0',
  'icon-sm': 'size-8 rounded-md p-0',
}

export const InputGroupButton = ({
  className,
  size = 'xs',
  type = 'button',
  variant = 'ghost',
  ...props
}: Omit<ButtonProps, 'size'> & { size?: keyof typeof SIZES }) => (
  <Button {...props} className={cn(SIZES[size], className)} data-size={size} type={type} variant={variant} />
)

/**
 * The slot name comes after the props, so a caller can't replace it. InputGroup finds the focused
 * input by this name, and without it the ring around the group would not appear, as the input's
 * own outline is off.
 */
export const InputGroupInput = ({ className, ...props }: ComponentProps<typeof Input>) => (
  <Input
    {...props}
    className={cn('h-full flex-1 rounded-none bg-transparent inset-ring-0 outline-none', className)}
    data-slot="input-group-control"
  />
)
