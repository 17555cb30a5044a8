import { fail, ok, type Result } from '@tesselwick/shared/result.ts'
import type { BrowserTargetId } from '../../src/shared/browser/targets.ts'
import type { BrowserViewManager } from '../base/browser-view-manager.ts'

type Loads = Pick<BrowserViewManager, 'getTargetMeta' | 'loadPage'>
type Pages = Loads & Pick<BrowserViewManager, 'getTargetUrl' | 'noteRestore'>

/** What is about to be loaded in each target, with the page there that it was sent to. */
const onTheirWay = new Map<BrowserTargetId, Set<{ generation?: number | undefined }>>()

/** Marks that a page is on its way to the target, until the answered function is called: a restore leaves the target alone meanwhile. */
export function pageOnItsWay(targetId: BrowserTargetId): () => void {
  const all = onTheirWay.get(targetId) ?? new Set()
  const way = {}
  onTheirWay.set(targetId, all.add(way))
  return () => {
    all.delete(way)
    if (!all.size && onTheirWay.get(targetId) === all) onTheirWay.delete(targetId)
  }
}

/** Loads an address for the person or the app. A `CdpCommandTimeoutError` says that the page did not answer. */
export async function navigateTarget(browser: Loads, { targetId, url }: { targetId: BrowserTargetId; url: string }): Promise<Result<void>> {
  const generation = browser.getTargetMeta(targetId)?.generation
  for (const way of onTheirWay.get(targetId) ?? []) way.generation ??= generation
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
  if (!isWanted || !browser.getTargetUrl(targetId)?.startsWith('about:blank')) return ok()
  // What was sent to a page that has crashed since never arrives in the one that took its place.
  const now = browser.getTargetMeta(targetId)?.generation
  const ways = Array.from(onTheirWay.get(targetId) ?? [])
  if (ways.some(({ generation }) => generation === undefined || generation === now)) return ok()
  browser.noteRestore(targetId, fallbackUrl)
  return navigateTarget(browser, { targetId, url: fallbackUrl })
}
