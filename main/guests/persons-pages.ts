import type { BrowserTargetId } from '../../src/shared/browser/targets.ts'
import { keepLatest } from '../../src/shared/keep-latest.ts'
import { guests } from './registry.ts'

// When an agent leaves a page to the person, such as a sign-in, nothing that they enter there may reach the agent. So it has to be a page in
// which no script of an agent runs, and it is closed to agents until the person is done.

const MOST_PAGES = 500

/** The documents in which agents ran scripts of their own, the latest last. Undefined for one that couldn't be asked. */
const scripted = new Map<BrowserTargetId, string | undefined>()
/** Tells of each page that was left to the person whether they are still busy there. */
const left = new Map<BrowserTargetId, () => Promise<boolean>>()

/** The browser's own name for what the page has loaded, which a page can't change. */
async function documentOf(targetId: BrowserTargetId): Promise<string | undefined> {
  const page = guests.records().find(({ entry }) => entry.targetId === targetId)?.entry.guestContents
  // The page has closed or hangs.
  const answer = await page?.command('Page.getFrameTree').catch(() => undefined)
  return (answer as { frameTree?: { frame: { loaderId?: string } } } | undefined)?.frameTree?.frame.loaderId
}

export const personsPages = {
  /** Call after an agent's own script has run in the page. It may listen there until the next page is loaded. */
  async noteScript(targetId: BrowserTargetId): Promise<void> {
    const document = await documentOf(targetId)
    keepLatest(scripted, targetId, document, MOST_PAGES)
  },
  async hasScript(targetId: BrowserTargetId): Promise<boolean> {
    if (!scripted.has(targetId)) return false
    const document = scripted.get(targetId)
    return document === undefined || document === (await documentOf(targetId))
  },
  leave: (targetId: BrowserTargetId, isBusy: () => Promise<boolean>): void => void left.set(targetId, isBusy),
  takeBack: (targetId: BrowserTargetId): void => void left.delete(targetId),
  /** Call when the tab has closed. */
  forget(targetId: BrowserTargetId): void {
    scripted.delete(targetId)
    left.delete(targetId)
  },
  /** Whether the page was left to the person when somebody last asked whether they are done. */
  isLeft: (targetId: BrowserTargetId): boolean => left.has(targetId),
  /** Whether the person is still busy there. If not, the page is open to agents again. */
  async isInUse(targetId: BrowserTargetId): Promise<boolean> {
    const isBusy = left.get(targetId)
    if (!isBusy) return false
    if (await isBusy()) return true
    if (left.get(targetId) === isBusy) left.delete(targetId)
    return left.has(targetId)
  },
}
