import type { BrowserTargetId } from '../../../shared/browser/targets.ts'
import { rpcClient } from '../base/rpc/client.ts'

const open = new Map<BrowserTargetId, Promise<boolean>>()

/**
 * Whether something else may take a page's place. If the page may hold what the person entered, asks them first. Whoever calls this while
 * the question is open gets the same answer.
 */
export function mayLeavePage(targetId: BrowserTargetId): Promise<boolean> {
  const asked =
    open.get(targetId) ??
    rpcClient.browser.guest.mayLeave
      .call({ targetId })
      .catch(() => true) // A page that isn't there has nothing to lose.
      .finally(() => open.delete(targetId))
  open.set(targetId, asked)
  return asked
}
