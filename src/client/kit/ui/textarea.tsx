import type { ComponentProps } from 'react'
import { fieldLook } from './input.tsx'

/** Grows with its text. */
export const Textarea = ({ className, ...props }: ComponentProps<'textarea'>) => (
  <textarea
    data-slot="textarea"
    {...props}
    className={fieldLook('field-sizing-content min-h-16 resize-none px-2.5 py-2 placeholder:text-muted-foreground', className)}
  />
)
