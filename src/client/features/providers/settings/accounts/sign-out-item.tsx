import { DropdownMenuItem, DropdownMenuSeparator } from '../../../../kit/ui/dropdown-menu.tsx'

/** The last item of an account's menu. */
export const SignOutItem = ({ onSignOut }: { onSignOut: () => void }) => (
  <>
    <DropdownMenuSeparator />
    <DropdownMenuItem onClick={onSignOut} variant="destructive">
      Sign out…
    </DropdownMenuItem>
  </>
)
