import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { WorkspaceTopics } from '@tesselwick/workspace/lib/topics.ts'
import type { AskedTab } from '../../src/shared/browser/asked-tabs.ts'
import type { DownloadEnd } from '../../src/shared/browser/downloads.ts'
import type { ExtensionQuestion } from '../../src/shared/browser/extensions.ts'
import type { BrowserAgentActivity, WindowTabAnswer, WindowTabRequest } from '../../src/shared/browser/chat-tabs.ts'
import type { UpdateStatus } from '../../src/shared/updates.ts'

/**
 * All events that rooms of the main process publish without knowing who listens. Live procedures are built on them. Events without data
 * have null as their payload.
 */
export type Topics = WorkspaceTopics & AccountTopics & WindowTopics & BrowserTopics & ShellTopics & AppTopics

type AccountTopics = {
  /** The person signed in to the platform. */
  'account.signedIn': null
  'provider-config.updated': null
  'chatgpt-account.updated': null
  'claude-account.updated': null
  'grok-account.updated': null
  'session.apiBearerToken.updated': null
}

type WindowTopics = {
  /** An agent asks a window about its tabs. The window answers on `window.tabDone` with the same request id. */
  'window.tab': WindowTabRequest
  'window.tabDone': WindowTabAnswer
  'window.focus-changed': null
  'windows.changed': null
}

type BrowserTopics = {
  'browser.agentActivity': BrowserAgentActivity
  'browser.targets-changed': null
  'browser.extensions-changed': null
  /** A page was prevented from leading its tab outside the agent's folders. */
  'browser.navigation-refused': { targetId: string }
  /** Tells the window to lay out a hidden guest at this size. */
  'browser.set-guest-surface': { size: { width: number; height: number }; targetId: string }
  /** A page wanted the microphone or camera, but an agent was using it. */
  'browser.devices-refused': { targetId: string }
  /** A tab's navigation became a download instead of a page. */
  'browser.page-became-download': { targetId: string }
  /** If the download was started from a page, its tab is named. */
  'browser.download-ended': DownloadEnd & { targetId?: string; windowId: string | null }
  'browser.extension-install-asked': ExtensionQuestion
  'browser.extension-install-answered': { askId: string }
  'browser.open-in-new-tab': AskedTab
  /** The page that opened this one has opened it again, and the person wants to see it. */
  'browser.page-came-forward': { targetId: string }
  /** The page's tab closes with it. */
  'browser.page-closed-itself': { targetId: string }
  'browser.sign-ins-changed': null
  'browser.certificates-changed': null
  'browser.captures-changed': null
  'browser.kept-entries-changed': null
}

type ShellTopics = {
  /** The processes that a chat and its tasks left running have changed. */
  'backgroundProcesses.changed': { id: ChatId }
  /** A process ended, or was stopped without confirmation that it has ended. Tells who asked for the stop. */
  'backgroundProcess.settled': {
    id: ChatId
    sessionId: SessionId
    processId: string
    status: 'exited' | 'expired' | 'failed' | 'killed' | 'termination-uncertain'
    stoppedBy?: 'agent' | 'conversation' | 'user'
  }
}

type AppTopics = {
  /** Entries were deleted from the log of the person's actions or of model requests, other than single rows. */
  'activity.cleared': null
  /** The person cleared their browsing history since that time, in milliseconds, or all of it. */
  'browser.history-cleared': { since?: number }
  /** The person or an agent archived the chat. */
  'chat.archived': { id: ChatId }
  /** This computer has raised, changed or closed a card in the chat. */
  'chat.asksChanged': { id: ChatId }
  /** A project's folder, record or instructions have changed, on this or another computer. */
  'projects.changed': null
  /** A deleted project is in use again. */
  'project.putBack': { id: string }
  /** The suggestions for the person's next message have changed. */
  'chat.nextMessage': { id: ChatId }
  'preferences.updated': null
  'notices.updated': null
  'problems.updated': null
  'network.status.updated': null
  'setup.updated': null
  /** The progress of upgrading an earlier version's chats has changed. */
  'workspace.upgrade-progress': null
  'updates.status': { status: UpdateStatus }
  'updates.trigger-check': null
  'updates.trigger-install': null
}
