import { useAtomValue } from 'jotai'
import { SquarePen } from 'lucide-react'
import { fileUrlOf } from '@tesselwick/shared/file-urls.ts'
import { pageEditTabsAtom } from './edited-pages.ts'
import { TabRowControl } from '../address-field/tab-row-control.tsx'
import { hostedPageOf, hostedPageStep } from '../hosted-page/hosted-pages.ts'
import type { PageTab } from '../../../common/tabs/model/window-tab.ts'
import { browserTargetOf } from '../../../../shared/browser/targets.ts'
import { useGuestNavigation } from '../../../common/pages/use-guest.ts'
import { useIsActiveTab } from '../../../kit/hooks/active-tab.ts'
import { useSurfaceTabId } from '../../../common/tabs/tab-surface.ts'
import { windowTabsAtom } from '../../../common/tabs/window-tabs/window-tabs-atom.ts'
import { isEditablePage, usePageEdit, usePageEditToggleOnScreen } from './page-edits.ts'

/** The button that turns editing on and off for a page that is a file. `hostPath` is the file that the surrounding tab shows as a page. */
export function EditPageControl({ hostPath, tab }: { hostPath?: string; tab: PageTab }) {
  const { isEditing, setEditing } = usePageEdit(tab.id)
  const isUp = useIsActiveTab()
  const isOffered = isEditablePage(tab)
  const shown = useGuestNavigation(browserTargetOf(tab.id)).url
  // When the tab goes on to another file, its page is still at the previous one for a moment. The person doesn't mean to edit that.
  const isAtFile = (address = '') => hostPath === undefined || !hostedPageStep(address, fileUrlOf(hostPath))
  const isThere = isEditing || (shown !== null && isAtFile(shown) && isAtFile(tab.url))
  const toggle = (isByKeyboard = false) => setEditing(!isEditing, isByKeyboard)
  // With the shortcut, the next keys are meant for the page, not for whatever has the focus beside it.
  const toggleByChord = () => toggle(!document.activeElement?.matches('[data-guest]'))
  usePageEditToggleOnScreen(isOffered && isThere && isUp ? toggleByChord : null)
  return (
    isOffered && (
      <TabRowControl
        chord="editPage"
        disabled={!isThere}
        icon={<SquarePen />}
        isPressed={isEditing}
        label="Edit page"
        onClick={({ detail }) => toggle(detail === 0)}
      />
    )
  )
}

/** Like `EditPageControl`, for the file that the caller's tab shows as a page. */
export function EditFilePageControl({ hostPath }: { hostPath: string }) {
  const page = hostedPageOf(useAtomValue(windowTabsAtom).tabs, useSurfaceTabId() ?? '')
  return page && <EditPageControl hostPath={hostPath} tab={page} />
}

/** Whether the page in the caller's tab is being edited. */
export function useIsFilePageEdited(): boolean {
  const page = hostedPageOf(useAtomValue(windowTabsAtom).tabs, useSurfaceTabId() ?? '')
  const edited = useAtomValue(pageEditTabsAtom)
  return page !== undefined && edited[page.id] === true
}
