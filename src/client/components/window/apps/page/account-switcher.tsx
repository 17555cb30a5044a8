/*
 * Draws a menu whose trigger names the current account and whose items lead to the other apps of
 * the service or start connecting one more. It holds no state of its own: a choice goes straight
 * to the caller through the two callbacks. Without other apps the separator goes too, and only the
 * connecting item is left.
 */
import { ChevronDown } from 'lucide-react'
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuSeparator,
  DropdownMenuTrigger,
} from '../../../ui/dropdown-menu.tsx'

type AccountSwitcherProps = {
  /**
   * Missing or empty, it reads as "Account not named yet".
   */
  account?: string
  /** The other apps of the same service. */
  others: readonly { account?: string; name: string; slug: string }[]
  /**
   * Disables the connecting item alone; the other accounts can still be opened meanwhile.
   */
  connecting: boolean
  /**
   * Gets the slug of the picked app. Slugs also key the items, so they must differ within
   * `others`. An unnamed account shows its slug, as in "Mail (mail-2)".
   */
  onOpen: (slug: string) => void
  onConnectAnother: () => void
}

/** Leads from one account of a service to the others. */
export const AccountSwitcher = ({ account, connecting, onConnectAnother, onOpen, others }: AccountSwitcherProps) => (
  <DropdownMenu>
    <DropdownMenuTrigger asChild>
      <button
        className="-ml-1.5 flex max-w-full items-center gap-1 rounded-sm px-1.5 text-sm text-muted-foreground select-none hover:bg-accent data-popup-open:bg-accent"
        type="button"
      >
        <span className="truncate">{account || 'Account not named yet'}</span>
        <ChevronDown className="flex-none" size={12} />
      </button>
    </DropdownMenuTrigger>
    <DropdownMenuContent align="start">
      {others.map((other) => (
        <DropdownMenuItem key={other.slug} onSelect={() => onOpen(other.slug)}>
          {other.account || `${other.name} (${other.slug})`}
        </DropdownMenuItem>
      ))}
      {others.length > 0 && <DropdownMenuSeparator />}
      <DropdownMenuItem disabled={connecting} onSelect={onConnectAnother}>
        Connect another account
      </DropdownMenuItem>
    </DropdownMenuContent>
  </DropdownMenu>
)
