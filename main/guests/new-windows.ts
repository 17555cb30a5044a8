import { joint } from '@tesselwick/shared/joint.ts'
import type { TabId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { BrowserTargetId } from '../../src/shared/browser/targets.ts'

/** A window that a page has opened, as a tab. `isThere` settles with its page. */
export type NewWindow = { from: BrowserTargetId; isThere: Promise<void>; tabId: TabId; url: string }
/** Answers whether it is an agent's: its tab then stays behind whatever is up. */
type NewWindowTaker = (opened: NewWindow) => boolean
/** Asked about every window that a page opens. */
export const newWindowTaker = joint<NewWindowTaker>('newWindowTaker', () => false)
