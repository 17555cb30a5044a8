import { fail, ok, type Result } from '@tesselwick/shared/result.ts'
import type { BrowserTargetId } from '../../src/shared/browser/targets.ts'
import type { BrowserViewManager } from '../base/browser-view-manager.ts'

type Pages = Pick<BrowserViewManager, 'loadPage' | 'getTargetUrl' | 'noteRestore'>

/** How often each page is about to be sent somewhere. */
const onTheirWay = new Map<BrowserTargetId, number>()

/** Marks that a page is on its way to the target, until the answered function is called: a restore leaves the target alone meanwhile. */
export function pageOnItsWay(targetId: BrowserTargetId): () => void {
  onTheirWay.set(targetId, (onTheirWay.get(targetId) ?? 0) + 1)
  let ended = false
  return () => {
    if (ended) return
    ended = true
    const left = (onTheirWay.get(targetId) ?? 1) - 1
    if (left) onTheirWay.set(targetId, left)
    else onTheirWay.delete(targetId)
  }
}

/** Loads an address for the person or the app. A `CdpCommandTimeoutError` says that the page did not answer. */
export async function navigateTarget(
  browser: Pick<BrowserViewManager, 'loadPage'>,
  { targetId, url }: { targetId: BrowserTargetId; url: string },
): Promise<Result<void>> {
  try {
    await browser.loadPage(targetId, url)
    return ok()
  } catch (error) {
    return fail(error instanceof Error ? error : new Error(String(error)))
  }
}

/** Puts a blank page back where its tab was. A page that is anywhere, or on its way, is left alone. */
export async function restoreLastPage(
  browser: Pages,
  { fallbackUrl, targetId }: { fallbackUrl?: string; targetId: BrowserTargetId },
): Promise<Result<void>> {
  const isWanted = fallbackUrl !== undefined && fallbackUrl !== 'about:blank'
  if (!isWanted || !browser.getTargetUrl(targetId)?.startsWith('about:blank') || onTheirWay.has(targetId)) return ok()
  browser.noteRestore(targetId, fallbackUrl)
  return navigateTarget(browser, { targetId, url: fallbackUrl })
}
