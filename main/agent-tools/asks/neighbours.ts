import { joint } from '@tesselwick/shared/joint.ts'
import type { Result } from '@tesselwick/shared/result.ts'
import type { PermissionAskRecord, SystemWait } from '@tesselwick/workspace/lib/agent-tools/asks/ask-record.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { AppEvent, NotOnCard, SignInProgress } from '@tesselwick/workspace/lib/session-message/data-parts/shared.ts'
import type { NotePart } from '../../base/turns/session-notes.ts'
import type { WorkspaceActorRef } from '../../base/turns/workspace-actor-ref.ts'

// What asks need of other rooms.

/** How the agent is told of an answer. */
export type AskWakes = {
  /**
   * Writes the note and starts a turn. With `debounceMs` it waits under its key, where `merge` joins it with
   * one that waits already; `restingOnly` holds it until the session's turn is over. Settles once it went or was dropped.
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
  /** Writes the note, which the agent reads in the session's next turn. */
  saveNote(chatId: ChatId, sessionId: SessionId, part: NotePart): Promise<unknown>
  /** Tells a chat what the person did about its apps; a quiet note starts no turn. */
  wakeChatForApp(
    events: AppEvent[],
    workspaceRef: WorkspaceActorRef,
    chatId: ChatId,
    options: { ask?: string; notOnCard?: NotOnCard; quiet?: boolean; signIns?: SignInProgress },
  ): Promise<unknown>
  /** Whether the session's turn runs. */
  workingNow(chatId: ChatId, sessionId: SessionId): boolean
}

/** The page that an ask's tab shows now, or nothing for a tab that is gone. */
export type PageNow = (chatId: ChatId, ask: PermissionAskRecord) => Promise<PermissionAskRecord['page']>
export const pageOfAsk = joint<PageNow>('pageOfAsk', async () => undefined)

export type ConnectionStanding = 'needs-key' | 'needs-approval' | 'needs-sign-in' | 'declined'

/** An app that a sign-in card can ask for. */
export type AskedApp = {
  slug: string
  name: string
  /** The manifest's. */
  type: string
  auth: string
  /** Connected on this computer for the manifest as it stands. */
  isConnected: boolean
  /** What the card draws the app as. */
  site?: string
  /** The launch line of a local server that is not the app's own. */
  runs?: string
  /** The address of an app on the web. */
  url?: string
}

/** The workspace's connected apps. */
export type AskedApps = {
  /** The words by which the agent calls the app command. */
  command: string
  /** Whether this workspace can sign in to apps by itself. */
  maySignIn: () => boolean
  load(slug: string): Promise<Result<AskedApp>>
  /** An app's guide, with the set-up's prompts that are still in it; nothing without a guide. */
  guide(slug: string): Promise<{ promptsLeft: string[] } | undefined>
  recordConnection(slug: string, standing: ConnectionStanding): Promise<void>
  /** Records that the person declined the app, and tells everybody who follows the apps. */
  decline(slug: string): Promise<void>
  /** The app's row as its connection stands; nothing once the app or its connection is gone. */
  progress(slug: string): Promise<SignInProgress[number] | undefined>
  eventOf(slug: string, event: 'connected' | 'declined' | 'failed'): Promise<AppEvent>
}
export const askedApps = joint<AskedApps>('askedApps')

/** The apps of a Mac, and what macOS itself lets this app into. Absent on every other system. */
export type MacAccess = {
  appBundleId(name: string): Promise<string | undefined>
  /** The app as one that is served through the workspace's apps, where it is one: its name, and the word of its server. */
  servedApp(bundleId: string): { name: string; server: string } | undefined
  appLevel(chatId: ChatId, app: MacApp): Promise<'allow' | 'ask' | 'never'>
  /** Whether the person said "Not now" to it in this chat. */
  appDenied(chatId: ChatId, app: MacApp): Promise<boolean>
  /** Why the agent may not use it, in the agent's words. */
  appRefusal(chatId: ChatId, app: MacApp): Promise<string | undefined>
  grantApp(chatId: ChatId, name: string): Promise<void>
  /** Lists the folder as this app; `onAsking` hears that the system's own prompt about it is up. */
  lookAsTheApp(folder: string, onAsking: () => void): Promise<'open' | 'system' | 'other'>
  macosRefusalStatus(folder: string): Extract<SystemWait, 'macos-private' | 'macos-refused'>
  /** With `request` the system asks the person, and their answer is waited for. */
  macAppStatus(app: MacApp, options?: { request?: boolean; onAsking?: () => void }): Promise<'allowed' | 'denied' | 'not-asked' | 'unknown'>
}
export type MacApp = { bundleId: string; name: string }
export const macAccess = joint<MacAccess>('macAccess')
