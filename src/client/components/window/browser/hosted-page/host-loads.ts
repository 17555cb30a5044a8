import type { BrowserTargetId } from '../../../../../shared/browser/targets.ts'
import { sameAddress } from '../../tab-model/group-model.ts'

/** The file that a tab last had its page load: that way is the tab's, and no step of the page's own. */
export const hostLoads = new Map<BrowserTargetId, string>()

/** Whether a page came to an address by its tab. Told once for each load. */
export function tookHostLoad(target: BrowserTargetId, address: string): boolean {
  return sameAddress(hostLoads.get(target), address) && hostLoads.delete(target)
}
