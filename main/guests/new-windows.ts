import { joint } from '@tesselwick/shared/joint.ts'
import type { TabId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { BrowserTargetId } from '../../src/shared/browser/targets.ts'

/** A window that a page has opened as a tab. `isThere` settles once its page exists. */
export type NewWindow = { from: BrowserTargetId; isThere: Promise<void>; tabId: TabId; url: string }
/** Returns whether an agent opened the window. Its tab then stays in the background. */
type NewWindowTaker = (opened: NewWindow) => boolean
/** Called for every window that a page opens. */
export const newWindowTaker = joint<NewWindowTaker>('newWindowTaker', () => false)
