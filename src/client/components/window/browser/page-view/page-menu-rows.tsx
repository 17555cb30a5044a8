/*
 * Turns the commands for one page into menu rows, working on the guest that the target id
 * currently resolves to. Most rows call that guest directly, while finding goes through
 * openFindInPage and saving goes over RPC, both by target id. The zoom factor is followed by its
 * own hook, so the zoom row shows what the guest last reported and not what was last clicked.
 */
import { Bug, Download, Printer, RotateCw, Search } from 'lucide-react'
import { isMacOS } from '../../../../../shared/os-conventions.ts'
import { resolveAccelerator, WINDOW_SHORTCUTS, type WindowShortcutId } from '../../../../../shared/shortcuts.ts'
import type { BrowserTargetId } from '../../../../../shared/browser/targets.ts'
import { formatAcceleratorText } from '../../../../lib/format-accelerator.ts'
import { useGuest } from '../../../../lib/guest-pool/use-guest.ts'
import { rpcClient } from '../../../../rpc/client.ts'
import { DropdownMenuItem, DropdownMenuSeparator, DropdownMenuShortcut } from '../../../ui/dropdown-menu.tsx'
import { openFindInPage } from './page-find.tsx'
import { PageViewAsMenu } from './page-view-as-menu.tsx'
import { PageZoomRow } from './page-zoom-row.tsx'
import { useGuestZoom } from './use-guest-zoom.ts'

const MARK = { absoluteStrokeWidth: true, size: 16, strokeWidth: 1.5 } as const

/** What can be done with a page, as rows of a menu. */
export function PageMenuRows({ targetId }: { targetId: BrowserTargetId }) {
  const guest = useGuest(targetId)
  const zoom = useGuestZoom(targetId)
  // Without a guest the rows for commands are disabled. The zoom row takes no such flag: its
  // optional call then does nothing, and the zoom shown is 1.
  const isAway = guest === undefined
  // A rejected save is dropped here without a message. Reloading from this menu passes
  // ignoreCache, which the button in the address row does not.
  return (
    <>
      <PageZoomRow onZoom={(factor) => guest?.setZoom(factor)} zoom={zoom} />
      <PageViewAsMenu disabled={isAway} targetId={targetId} />
      <DropdownMenuSeparator />
      <DropdownMenuItem disabled={isAway} onClick={() => openFindInPage(targetId)}>
        <Search {...MARK} />
        Find in page
        <Chord of="find" />
      </DropdownMenuItem>
      <DropdownMenuItem disabled={isAway} onClick={() => guest?.print()}>
        <Printer {...MARK} />
        Print
        <Chord of="printPage" />
      </DropdownMenuItem>
      <DropdownMenuItem disabled={isAway} onClick={() => void rpcClient.browser.savePageAs.call({ targetId }).catch(() => {})}>
        <Download {...MARK} />
        Save page as…
      </DropdownMenuItem>
      <DropdownMenuItem disabled={isAway} onClick={() => guest?.reload({ ignoreCache: true })}>
        <RotateCw {...MARK} />
        Reload everything
      </DropdownMenuItem>
      <DropdownMenuItem disabled={isAway} onClick={() => guest?.openDevTools()}>
        <Bug {...MARK} />
        Developer tools
      </DropdownMenuItem>
    </>
  )
}

/**
 * Looks the accelerator up by its id and resolves it for the platform while rendering, so the text
 * follows the shared shortcut table.
 */
const Chord = ({ of }: { of: WindowShortcutId }) => (
  <DropdownMenuShortcut>{formatAcceleratorText(resolveAccelerator(WINDOW_SHORTCUTS[of].accelerator, isMacOS()))}</DropdownMenuShortcut>
)
