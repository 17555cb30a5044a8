import { Plus } from 'lucide-react'
import { Button, type ButtonProps } from '../../ui/button.tsx'

/** The strip's plus. */
export const NewTabButton = (props: ButtonProps) => (
  <Button aria-label="New tab" className="size-8" size="icon" type="button" variant="ghost-toolbar" {...props}>
    <Plus />
  </Button>
)
