import { Ellipsis } from 'lucide-react'
import { Button, type ButtonProps } from './button.tsx'
import { DropdownMenu, DropdownMenuContent, DropdownMenuTrigger } from './dropdown-menu.tsx'

/** The menu at the end of a row. `label` is the name of what the row stands for, and further props go to the button. */
export const MoreMenu = ({ children, label, ...button }: ButtonProps & { label: string }) => (
  <DropdownMenu>
    <DropdownMenuTrigger asChild>
      <Button aria-label={`More for ${label}`} size="icon" type="button" variant="ghost" {...button}>
        <Ellipsis size={16} />
      </Button>
    </DropdownMenuTrigger>
    <DropdownMenuContent align="end">{children}</DropdownMenuContent>
  </DropdownMenu>
)
