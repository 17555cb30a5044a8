/*
 * Gives text fields one common look. The function fieldLook puts the shared classes first and the
 * given ones after them, and Input adds its height and padding that way, with the caller's
 * className last.
 */
import type { ComponentProps } from 'react'
import { cn } from '../tools/cn.ts'

/** The classes that all text fields share. */
export const fieldLook = (...classes: (string | undefined)[]) =>
  cn(
    'w-full min-w-0 rounded-md bg-field text-sm text-foreground inset-ring inset-ring-input transition-shadow',
    'aria-invalid:inset-ring-destructive aria-invalid:outline-destructive/50',
    'disabled:cursor-not-allowed disabled:opacity-50',
    ...classes,
  )

export const Input = ({ className, ...props }: ComponentProps<'input'>) => (
  <input data-slot="input" {...props} className={fieldLook('h-9 px-2.5 placeholder:text-muted-foreground', className)} />
)
