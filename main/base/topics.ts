import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { WorkspaceTopics } from '@tesselwick/workspace/lib/topics.ts'
import type { AskedTab } from '../../src/shared/browser/asked-tabs.ts'
import type { DownloadEnd } from '../../src/shared/browser/downloads.ts'
import type { ExtensionQuestion } from '../../src/shared/browser/extensions.ts'
import type { BrowserAgentActivity, WindowTabAnswer, WindowTabAsk } from '../../src/shared/browser/chat-tabs.ts'
import type { UpdateStatus } from '../../src/shared/updates.ts'

/**
 * Everything that rooms of the main process tell each other without knowing who listens. Live
 * procedures are built on these topics. Where there is nothing to say, the payload is null.
 */
export type Topics = WorkspaceTopics & AccountTopics & WindowTopics & BrowserTopics & ShellTopics & AppTopics

type AccountTopics = {
  /** The person signed in to the app's own account. */
  'account.signedIn': null
  'provider-config.updated': null
  'chatgpt-account.updated': null
  'claude-account.updated': null
  'grok-account.updated': null
  'session.apiBearerToken.updated': null
}

type WindowTopics = {
  /** An agent asks a window about its tabs; the window answers on `window.tabDone` with the same request id. */
  'window.tab': WindowTabAsk
  'window.tabDone': WindowTabAnswer
  'window.focus-changed': null
  'windows.changed': null
}

type BrowserTopics = {
  'browser.agentActivity': BrowserAgentActivity
  'browser.targets-changed': null
  'browser.extensions-changed': null
  /** A page was kept from taking its tab outside the agent's folders. */
  'browser.navigation-refused': { targetId: string }
  /** The window lays a parked guest out at this size. */
  'browser.set-guest-surface': { size: { width: number; height: number }; targetId: string }
  /** A tab's navigation turned into a download before any page came. */
  'browser.page-became-download': { targetId: string }
  /** One that began in a page names its tab. */
  'browser.download-ended': DownloadEnd & { targetId?: string; windowId: string | null }
  'browser.extension-install-asked': ExtensionQuestion
  'browser.extension-install-answered': { askId: string }
  'browser.open-in-new-tab': AskedTab
  /** Its tab goes with it. */
  'browser.page-closed-itself': { targetId: string }
  'browser.sign-ins-changed': null
  'browser.certificates-changed': null
  'browser.captures-changed': null
}

type ShellTopics = {
  /** What a chat and its tasks left running, or how it ended. */
  'backgroundProcesses.changed': { id: ChatId }
  /** A process ended, or was stopped without its end being confirmed; with whoever asked for its stop. */
  'backgroundProcess.settled': {
    id: ChatId
    sessionId: SessionId
    processId: string
    status: 'exited' | 'expired' | 'failed' | 'killed' | 'termination-uncertain'
    stoppedBy?: 'agent' | 'conversation' | 'user'
  }
}

type AppTopics = {
  /** More than single rows of what the person did, or of what models were asked, is gone. */
  'activity.cleared': null
  /** The chat was put away, by the person or an agent. */
  'chat.archived': { id: ChatId }
  /** A project's folder, record or instructions changed, here or on another computer. */
  'projects.changed': null
  /** The lines suggested as the person's next message were offered or taken away. */
  'chat.nextMessage': { id: ChatId }
  'preferences.updated': null
  'notices.updated': null
  'problems.updated': null
  'network.status.updated': null
  'setup.updated': null
  /** How far the chats of an earlier version were brought over. */
  'workspace.upgrade-progress': null
  'updates.status': { status: UpdateStatus }
  'updates.trigger-check': null
  'updates.trigger-install': null
}
