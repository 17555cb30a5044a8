import { fail, ok, type Result } from '@tesselwick/shared/result.ts'
import type { BrowserTargetId } from '../../src/shared/browser/targets.ts'
import type { BrowserViewManager } from '../base/browser-view-manager.ts'
import { presses } from './presses.ts'

type Loads = Pick<BrowserViewManager, 'getTargetMeta' | 'loadPage'>
type Pages = Loads & Pick<BrowserViewManager, 'getTargetUrl' | 'noteRestore'>

/** The loads about to start in each target, with the generation of the page that they were sent to. */
const onTheirWay = new Map<BrowserTargetId, Set<{ generation?: number | undefined }>>()

/** Marks a target as about to load a page, so that no restore interferes. Call the returned function to remove the mark. */
export function pageOnItsWay(targetId: BrowserTargetId): () => void {
  const all = onTheirWay.get(targetId) ?? new Set()
  const way = {}
  onTheirWay.set(targetId, all.add(way))
  return () => {
    all.delete(way)
    if (!all.size && onTheirWay.get(targetId) === all) onTheirWay.delete(targetId)
  }
}

type Way = { targetId: BrowserTargetId; url: string }

/** Loads an address that somebody has just opened. */
export async function navigateTarget(browser: Loads, way: Way): Promise<Result<void>> {
  presses.note(way.targetId, { by: 'person', at: Date.now(), isOpening: true })
  return load(browser, way)
}

async function load(browser: Loads, { targetId, url }: Way): Promise<Result<void>> {
  const generation = browser.getTargetMeta(targetId)?.generation
  for (const way of onTheirWay.get(targetId) ?? []) way.generation ??= generation
  try {
    await browser.loadPage(targetId, url)
    return ok()
  } catch (error) {
    return fail(error instanceof Error ? error : new Error(String(error)))
  }
}

/** Restores the tab's last address in a blank page. Leaves the page alone if it shows anything or is about to load. */
export async function restoreLastPage(
  browser: Pages,
  { fallbackUrl, targetId }: { fallbackUrl?: string; targetId: BrowserTargetId },
): Promise<Result<void>> {
  const isWanted = fallbackUrl !== undefined && fallbackUrl !== 'about:blank'
  if (!isWanted || !browser.getTargetUrl(targetId)?.startsWith('about:blank')) return ok()
  // A load sent to a page that has since crashed never arrives in its replacement.
  const now = browser.getTargetMeta(targetId)?.generation
  const ways = Array.from(onTheirWay.get(targetId) ?? [])
  if (ways.some(({ generation }) => generation === undefined || generation === now)) return ok()
  browser.noteRestore(targetId, fallbackUrl)
  return load(browser, { targetId, url: fallbackUrl })
}
