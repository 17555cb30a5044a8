import type { BrowserTargetId } from '../../../../shared/browser/targets.ts'
import { withoutPageEditParam } from '../../../../shared/browser/page-edit-address.ts'
import type { GuestHandle } from '../../../common/pages/guest-handle.ts'
import { sameAddress } from '../../../common/tabs/model/group-model.ts'

/** The file that a tab last loaded into its page. Such a load is a step of the tab, not of the page. */
export const hostLoads = new Map<BrowserTargetId, string>()

/**
 * Notes that a page has arrived where its tab led it. Its history then starts there, because earlier entries are files that the tab has
 * already left, and Back would lead to them.
 */
export function takeHostLoad(guest: Pick<GuestHandle, 'clearHistory' | 'targetId' | 'url'>): void {
  // A busy window may hear of this only when the page is already being edited.
  if (!sameAddress(hostLoads.get(guest.targetId), withoutPageEditParam(guest.url()))) return
  hostLoads.delete(guest.targetId)
  guest.clearHistory()
}
