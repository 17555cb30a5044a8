import { Bug, Download, Printer, RotateCw, Search } from 'lucide-react'
import { useCallback, useEffect, useSyncExternalStore } from 'react'
import { isMacOS } from '../../../../shared/os-conventions.ts'
import { resolveAccelerator, WINDOW_SHORTCUTS, type WindowShortcutId } from '../../../../shared/shortcuts.ts'
import type { BrowserTargetId } from '../../../../shared/browser/targets.ts'
import { formatAcceleratorText } from '../../../kit/tools/format-accelerator.ts'
import { useGuest } from '../../../common/pages/use-guest.ts'
import { rpcClient } from '../../../common/base/rpc/client.ts'
import { DropdownMenuItem, DropdownMenuSeparator, DropdownMenuShortcut } from '../../../kit/ui/dropdown-menu.tsx'
import { openFindInPage } from './page-find.tsx'
import { PageViewAsMenu } from './page-view-as-menu.tsx'
import { ZoomLevelMenu, ZoomStepperControl } from '../../../common/pictures/zoom-controls.tsx'
import { PAGE_ZOOM } from '../../../common/pages/guest-handle.ts'

const MARK = { absoluteStrokeWidth: true, size: 16, strokeWidth: 1.5 } as const

/** The actions for a page, as menu rows. */
export function PageMenuRows({ targetId }: { targetId: BrowserTargetId }) {
  const guest = useGuest(targetId)
  const zoom = useGuestZoom(targetId)
  const isAway = guest === undefined
  return (
    <>
      <PageZoomRow onStep={(direction) => guest?.stepZoom(direction)} onZoom={(factor) => guest?.setZoom(factor)} zoom={zoom} />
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

const Chord = ({ of }: { of: WindowShortcutId }) => (
  <DropdownMenuShortcut>{formatAcceleratorText(resolveAccelerator(WINDOW_SHORTCUTS[of].accelerator, isMacOS()))}</DropdownMenuShortcut>
)

function useGuestZoom(targetId: BrowserTargetId): number {
  const guest = useGuest(targetId)
  const follow = useCallback((onChange: () => void) => guest?.on('zoom-set', onChange) ?? (() => {}), [guest])
  useEffect(() => guest?.refreshZoom(), [guest])
  return useSyncExternalStore(follow, () => guest?.zoom() ?? 1)
}

type PageZoomRowProps = { onStep: (direction: 'in' | 'out') => void; onZoom: (factor: number) => void; zoom: number }

function PageZoomRow({ onStep, onZoom, zoom }: PageZoomRowProps) {
  return (
    <div className="flex items-center justify-between gap-4 pl-2 text-sm">
      Zoom
      <ZoomStepperControl
        canZoomIn={zoom < PAGE_ZOOM.max}
        canZoomOut={zoom > PAGE_ZOOM.min}
        onZoomIn={() => onStep('in')}
        onZoomOut={() => onStep('out')}
        readout={<ZoomLevelMenu {...PAGE_ZOOM} nested onSelect={onZoom} zoom={zoom} />}
        size="sm"
        tabIndex={-1}
      />
    </div>
  )
}
