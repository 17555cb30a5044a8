import type { OfSession } from '../../base/turns/turn-hook.ts'
import type { BrowserViewManager } from '../../base/browser-view-manager.ts'
import type { Layout } from '../../shell/contracts.ts'
import type { ChatTabs } from '../chat-tabs/contracts.ts'

/** What agents' connections to their tabs need from other rooms. */
export type BridgeServices = {
  /** The open workspace's browser pages. */
  browser: () => BridgedBrowser
  tabs: BridgedTabs
  /** The folders that a session may use right now, and their rules. */
  layoutOf: (of: OfSession) => Promise<Layout>
}

export type BridgedBrowser = Pick<
  BrowserViewManager,
  | 'createTarget'
  | 'getTargetMeta'
  | 'getTargetUrl'
  | 'listTargets'
  | 'loadPage'
  | 'noteRestore'
  | 'openSession'
  | 'requestGuestSurface'
  | 'sendCommand'
  | 'stopScreencast'
  | 'subscribeEvents'
>
export type BridgedTabs = Pick<
  ChatTabs,
  | 'askWindow'
  | 'chatPageTabs'
  | 'closeTab'
  | 'whyNotClose'
  | 'closeTabsOverCap'
  | 'lastActOf'
  | 'noteBrowserAgentActivity'
  | 'noteOpenedTab'
  | 'noteTabCommand'
  | 'registerTabAnnouncer'
  | 'requestWindowTab'
  | 'tellDriverOf'
>
