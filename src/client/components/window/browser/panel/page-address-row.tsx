/*
 * Joins a tab's navigation, its address and its bookmark button in one row. Live state comes from
 * the guest of the tab's target, failures from an atom under the same target id, and the tab's own
 * record fills in where the guest has told nothing. What is typed leaves through the opener made
 * for this tab.
 */
import { useAtomValue } from 'jotai'
import { RotateCw, X } from 'lucide-react'
import type { ReactNode } from 'react'
import { browserTargetOf } from '../../../../../shared/browser/targets.ts'
import { goGuest, useGuest, useGuestNavigation } from '../../../../lib/guest-pool/use-guest.ts'
import { NavControls } from '../../../nav-controls.tsx'
import { Button } from '../../../ui/button.tsx'
import { ToolbarTooltip } from '../../../ui/toolbar-tooltip.tsx'
import type { OuterHistory } from '../../tab-steps.ts'
import type { PageTab } from '../../tab-model/window-tab.ts'
import { useTabSteps } from '../../use-tab-steps.ts'
import { LoadProgress } from '../load-progress.tsx'
import { AddressField } from './address-field.tsx'
import { BookmarkButton } from './bookmark-button.tsx'
import { pageFailuresAtom } from './page-failures-atom.ts'
import { useOpenWords } from './use-open-words.ts'

type PageAddressRowProps = {
  tab: PageTab
  /** What lies before a page that stands in the strip by itself. */
  before?: OuterHistory
  /** Stands at the row's end. */
  children?: ReactNode
}

/** The row over a page: back and forward, its address, and what can be done with it. */
export function PageAddressRow({ before, children, tab }: PageAddressRowProps) {
  const targetId = browserTargetOf(tab.id)
  const guest = useGuest(targetId)
  const { canGoBack, canGoForward, loadStage, url } = useGuestNavigation(targetId)
  const failure = useAtomValue(pageFailuresAtom)[targetId]
  // The steps combine the guest's own history with the outer one, which is left out of the object
  // altogether when the caller gave none.
  const steps = useTabSteps(tab, {
    guest: { canGoBack, canGoForward, go: (direction) => void goGuest(targetId, direction) },
    ...(before && { outer: before }),
  })
  const openWords = useOpenWords(tab)
  // A failed address comes first, so the field keeps naming what was asked for. With no failure
  // and no guest address, a tab at about:blank gives an empty string, which makes the field take
  // the focus and hides the bookmark button.
  const address = failure?.url ?? url ?? (tab.url === 'about:blank' ? '' : (tab.url ?? ''))
  // Every stage but idle counts as loading and makes the one button stop the page instead of
  // reloading it.
  const isLoading = loadStage !== 'idle'
  // The field is keyed by tab, so a half-typed draft does not pass to the next tab. The bookmark's
  // title falls back to the tab's when the guest's is empty, hence the || there.
  return (
    <div className="flex h-(--bar-height) flex-none items-center gap-0.5 border-b border-border px-1.5 text-sm select-none">
      <NavControls steps={steps} />
      <ToolbarTooltip label={isLoading ? 'Stop loading' : 'Reload'} {...(!isLoading && { chord: 'reloadPage' })}>
        <Button
          disabled={!guest}
          onClick={() => (isLoading ? guest?.stop() : guest?.reload())}
          size="icon"
          type="button"
          variant="ghost-toolbar"
        >
          {isLoading ? <X /> : <RotateCw />}
        </Button>
      </ToolbarTooltip>
      <div className="relative mx-1 flex min-w-0 flex-1 rounded-sm">
        <AddressField key={tab.id} onOpenPage={openWords} url={address}>
          {address && !failure && <BookmarkButton title={guest?.title() || (tab.title ?? '')} url={address} />}
        </AddressField>
        <LoadProgress key={targetId} stage={loadStage} />
      </div>
      {children}
    </div>
  )
}
