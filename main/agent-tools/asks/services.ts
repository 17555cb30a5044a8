import { joint } from '@tesselwick/shared/joint.ts'
import type { Result } from '@tesselwick/shared/result.ts'
import type { PermissionAskRecord, SystemWait } from '@tesselwick/workspace/lib/agent-tools/asks/ask-record.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { AppEvent, NotOnCard, SignInProgress } from '@tesselwick/workspace/lib/session-message/data-parts/shared.ts'
import type { NotePart } from '../../base/turns/session-notes.ts'
import type { WorkspaceActorRef } from '../../base/turns/workspace-actor-ref.ts'

// What asks need from other rooms.

/** Tells the agent of an answer. */
export type AskWakes = {
  /**
   * Writes the note and starts a turn. With `debounceMs` the wake waits under its key, and `merge` joins it with one that already waits
   * there. `restingOnly` holds it until the session's turn is over. Settles once the wake was sent or dropped.
   */
  enqueueWake(wake: {
    chatId: ChatId
    sessionId: SessionId
    part: NotePart
    workspaceRef: WorkspaceActorRef
    debounceMs?: number
    key?: string
    merge?: (waiting: NotePart, newcomer: NotePart) => NotePart | undefined
    restingOnly?: boolean
  }): Promise<unknown>
  /** Writes a note that the agent reads in the session's next turn. */
  saveNote(chatId: ChatId, sessionId: SessionId, part: NotePart): Promise<unknown>
  /** Tells a chat what the person did about its apps. A quiet note starts no turn. */
  wakeChatForApp(
    events: AppEvent[],
    workspaceRef: WorkspaceActorRef,
    chatId: ChatId,
    options: { ask?: string; notOnCard?: NotOnCard; quiet?: boolean; signIns?: SignInProgress },
  ): Promise<unknown>
  /** Whether the session has a running turn. */
  workingNow(chatId: ChatId, sessionId: SessionId): boolean
}

/** Returns the page that an ask's tab shows now, or undefined if the tab is gone. */
export type PageNow = (chatId: ChatId, ask: PermissionAskRecord) => Promise<PermissionAskRecord['page']>
export const pageOfAsk = joint<PageNow>('pageOfAsk', async () => undefined)

export type ConnectionStanding = 'needs-key' | 'needs-approval' | 'needs-sign-in' | 'declined'

/** An app that a sign-in card can ask for. */
export type AskedApp = {
  slug: string
  name: string
  /** As in the app's manifest. */
  type: string
  auth: string
  /** Whether the app is connected on this computer with its current manifest. */
  isConnected: boolean
  /** The site by which the card draws the app. */
  site?: string
  /** How a local server is launched, unless it is the app's own. */
  runs?: string
  /** The web address of the app, if it has one. */
  url?: string
}

/** The workspace's connected apps. */
export type AskedApps = {
  /** How the agent calls the app command. */
  command: string
  /** Whether this workspace can sign in to apps by itself. */
  maySignIn: () => boolean
  load(slug: string): Promise<Result<AskedApp>>
  /** Returns an app's guide with the set-up prompts that are still in it, or undefined if there is no guide. */
  guide(slug: string): Promise<{ promptsLeft: string[] } | undefined>
  recordConnection(slug: string, standing: ConnectionStanding): Promise<void>
  /** Records that the person declined the app, and notifies whoever follows the apps. */
  decline(slug: string): Promise<void>
  /** Returns the app's row with its current connection, or undefined once the app or its connection is gone. */
  progress(slug: string): Promise<SignInProgress[number] | undefined>
  eventOf(slug: string, event: 'connected' | 'declined' | 'failed'): Promise<AppEvent>
}
export const askedApps = joint<AskedApps>('askedApps')

/** The apps of a Mac, and what macOS lets this app into. Absent on other systems. */
export type MacAccess = {
  appBundleId(name: string): Promise<string | undefined>
  /** If the app is served through the workspace's apps, returns its name and its server. */
  servedApp(bundleId: string): { name: string; server: string } | undefined
  appLevel(chatId: ChatId, app: MacApp): Promise<'allow' | 'ask' | 'never'>
  /** Whether the person said "Not now" to the app in this chat. */
  appDenied(chatId: ChatId, app: MacApp): Promise<boolean>
  /** Returns why the agent may not use the app, in words for the agent. */
  appRefusal(chatId: ChatId, app: MacApp): Promise<string | undefined>
  grantApp(chatId: ChatId, name: string): Promise<void>
  /** Lists the folder from this app. `onAsking` is called when the system shows its own prompt. */
  lookAsTheApp(folder: string, onAsking: () => void): Promise<'open' | 'system' | 'other'>
  macosRefusalStatus(folder: string): Extract<SystemWait, 'macos-private' | 'macos-refused'>
  /** With `request`, the system asks the person and this waits for their answer. */
  macAppStatus(app: MacApp, options?: { request?: boolean; onAsking?: () => void }): Promise<'allowed' | 'denied' | 'not-asked' | 'unknown'>
}
export type MacApp = { bundleId: string; name: string }
export const macAccess = joint<MacAccess>('macAccess')
