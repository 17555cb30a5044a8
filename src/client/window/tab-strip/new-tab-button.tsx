/*
 * Renders a plus icon button whose default attributes the caller's props can replace.
 */
import { Plus } from 'lucide-react'
import { Button, type ButtonProps } from '../../kit/ui/button.tsx'

export const NewTabButton = (props: ButtonProps) => (
  <Button aria-label="New tab" className="size-8" size="icon" type="button" variant="ghost-toolbar" {...props}>
    <Plus />
  </Button>
)
