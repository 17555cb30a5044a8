import type { BrowserTargetId } from '../../../../shared/browser/targets.ts'
import { sameAddress } from '../../../common/tabs/model/group-model.ts'

/** The file that a tab last loaded into its page. Such a load is a step of the tab, not of the page. */
export const hostLoads = new Map<BrowserTargetId, string>()

/** Whether the tab itself led the page to this address. Returns true only once for each load. */
export function tookHostLoad(target: BrowserTargetId, address: string): boolean {
  return sameAddress(hostLoads.get(target), address) && hostLoads.delete(target)
}
