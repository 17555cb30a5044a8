/*
 * Draws an ellipsis button that opens a menu with the items passed as children, aligned to the
 * button's end.
 */
import { Ellipsis } from 'lucide-react'
import type { ReactNode } from 'react'
import { Button, type ButtonProps } from '../../../kit/ui/button.tsx'
import { DropdownMenu, DropdownMenuContent, DropdownMenuTrigger } from '../../../kit/ui/dropdown-menu.tsx'

type ProviderMoreMenuProps = {
  /**
   * The menu's items; the caller decides their order and separators.
   */
  children: ReactNode
  /** The provider's or account's name. */
  label: string
  /**
   * The icon inside stays at 16 pixels whichever size is chosen.
   */
  size?: ButtonProps['size']
}

export const ProviderMoreMenu = ({ children, label, size = 'icon' }: ProviderMoreMenuProps) => (
  <DropdownMenu>
    <DropdownMenuTrigger asChild>
      <Button size={size} type="button" variant="ghost">
        <Ellipsis size={16} />
        <span className="sr-only">More for {label}</span>
      </Button>
    </DropdownMenuTrigger>
    <DropdownMenuContent align="end">{children}</DropdownMenuContent>
  </DropdownMenu>
)
