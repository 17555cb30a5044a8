import type { AIGatewayModel } from '@tesselwick/ai-gateway/lib/model.ts'
import type { PlatformRefusal } from '@tesselwick/ai-gateway/lib/platform-refusal.ts'
import type { AIProviderConfig, AIProviderConfigId } from '@tesselwick/ai-gateway/lib/provider-config.ts'
import type { ModelRoutes } from '@tesselwick/ai-gateway/lib/route-model.ts'
import type { PersonAction } from '@tesselwick/workspace/lib/activity/action-log/person-action.ts'
import type { ExcerptSourceSchema, WebSearchInputSchema } from '@tesselwick/workspace/lib/agent-tools/tools/web.ts'
import {
  getWorkspaceConfig as getCurrent,
  hasWorkspaceConfig,
  setWorkspaceConfig,
  type WorkspaceConfig as LibraryWorkspaceConfig,
} from '@tesselwick/workspace/lib/workspace-config.ts'
import type { Place } from '@tesselwick/workspace/lib/files/held-folder.ts'
import type { z } from 'zod'
import type { HistoryOpening, PersonHistoryRow } from '../../src/shared/browser/history.ts'
import type { AppsConfig } from './apps-config.ts'
import type { BrowserViewManager } from './browser-view-manager.ts'

export { hasWorkspaceConfig, setWorkspaceConfig }

/**
 * The open workspace's configuration, which every room of the main process can read. It holds paths and the services that were passed in at
 * the start. A room that provides a service adds it to the matching group.
 */
export type WorkspaceConfig = LibraryWorkspaceConfig & WorkspacePlaces & WorkspaceSwitches & Partial<WorkspaceServices>

type WorkspacePlaces = {
  userDataDir: string
  /** What the app installs on this computer for agents' programs. */
  runtimeDir: string
  /** The app registry and the skills that ship with the app. */
  registryDir: string
  systemSkillsDir: string
  /** The places from which the app runs, and those of programs that it starts outside every sandbox. */
  appPlaces?: string[]
  /** The folders of the person's other workspaces on this computer, except those in the app's own data. */
  otherWorkspaces?: string[]
  /** The person's folder for what agents make, if it isn't in the workspace. */
  outputDir?: string
  legacyTasksDir?: string
  /** Replaces the system's temporary folders. */
  tempFolders?: string[]
  uvBinPath: string
  pnpmBinPath: string
  macHelperBinPath?: string
  /** How to start the server for macOS's own apps, in builds that include it. */
  macAppsServer?: { command: string; args: readonly string[] }
  mxcExecPath?: string
  seatbeltHelperPath?: string
  uutilsDir?: string
}

type WorkspaceSwitches = {
  /** The environment variables with which the app's own program runs scripts. */
  nodeExecEnv: Record<string, string>
  /** Whether native programs run in a sandbox at all. */
  nativeSandbox: boolean
  /** Whether the person allows programs to run where no sandbox is available. */
  programsWithoutSandbox: () => boolean
  uutilsOutsideSandbox?: true
  reasoningEffort?: string
}

/**
 * Services from rooms, passed in when the workspace opens. Tests pass only those that they need. If a room needs a missing service, it
 * tells its caller.
 */
export type WorkspaceServices = {
  /** Moves a file or folder to the system's trash. Rejects if it can't. */
  trashItem: (thing: Place) => Promise<void>
  /** Copies files to the system's clipboard, like a file manager. */
  copyFiles: (paths: string[]) => Promise<void>
  mayOfferFeedback: () => boolean
  lookUpSentLinkTitles: (prompt: string) => void
  /** On a Mac, returns the target of an alias file, or nothing for other files. */
  resolveAlias: (path: string) => Promise<string | undefined>
  /** On a Mac, tells whether macOS lets the app control another one. */
  macAppAccess: MacAppAccess
  /** Returns the connections to model providers that are in use, each with its current key. */
  getAIProviderConfigs: () => AIProviderConfig[]
  /** Renews the connection's token if it has expired. For other connections, settles at once. */
  refreshExpiredCredentials: (id: AIProviderConfigId) => Promise<void>
  /** Called if the provider refused the connection's credentials, for example because the account was signed out elsewhere. */
  credentialsRefused: (id: AIProviderConfigId) => void
  reportPlatformRefusal: (refusal: PlatformRefusal) => void
  hostedLimiter: HostedLimiter
  /** Searches the web with the platform, on the person's account. */
  webSearch: PlatformSearch
  /** Whether chats with other models also search with the platform first. */
  isPlatformSearchForEveryModel: () => boolean
  /** What this computer stores about the workspace's apps. */
  apps: AppsConfig
  browser: BrowserViewManager
  openings: PersonOpenings
  downloads: PersonDownloads
  modelCache: ModelCache
  modelRoutes: ModelRoutesStore
}

/**
 * Returns whether macOS lets the app control another one, or `unknown`, for example while that one isn't running. With `request`, the
 * person is asked if they haven't been before, and this waits for the answer.
 */
export type MacAppAccess = (
  app: { bundleId: string },
  options: { request: boolean },
) => Promise<'allowed' | 'not-asked' | 'denied' | 'unknown'>

/** Both times are in milliseconds and inclusive. */
type Span = { since: number; until: number; limit?: number }

/** The pages and files that the person opened. The list of their actions shows these beside its own log. */
type PersonOpenings = {
  /** Returns the newest first. */
  personHistory(span: Span): PersonHistoryRow[]
  /** Deletes the visits and openings behind these rows. */
  removeOpenings(openings: readonly HistoryOpening[]): unknown
  /** Deletes everything that was visited and opened since then, or all of it. */
  clear(since?: number): void
}

/** The person's downloads, for the same list. */
type PersonDownloads = {
  /** Returns successful downloads, the latest first. */
  downloadsBetween(span: Span): Extract<PersonAction, { kind: 'download' }>[]
  /** Removes the records of downloads to a path that ended between `since` and `at`. The files stay. */
  removeDownloadsAt(removed: readonly { path: string; since: number; at: number }[]): void
}

/** Limits the person's requests to the platform to the number that it handles at the same time. */
export type HostedLimiter = {
  /** Waits for a free slot. Call the returned function to release it. Rejects if the signal aborts. */
  acquire(request: { key: string; lane?: 'priority'; signal?: AbortSignal }): Promise<(ended?: { refusal?: string }) => void>
}

export type PlatformSearch = (request: {
  input: z.infer<typeof WebSearchInputSchema>
  sessionId: string
  signal?: AbortSignal
}) => Promise<PlatformSearchAnswer>
export type PlatformSearchAnswer =
  | { ok: true; data: { results: z.infer<typeof ExcerptSourceSchema>[] } }
  | {
      ok: false
      errorType: 'canceled' | 'not-authenticated' | 'request-failed'
      /** Worded for the agent. */
      errorMessage: string
      /** The platform's response, if there was one. */
      responseBody?: string
    }

/** The last valid model list of each connection, by its `cacheIdentifier`. */
export type ModelCache = {
  read(cacheIdentifier: string): AIGatewayModel[] | undefined
  write(cacheIdentifier: string, models: readonly AIGatewayModel[]): void
}

/** What the person answered when a chat's own connection couldn't be used on this computer. */
export type ModelRoutesStore = { read(): ModelRoutes }

export function getWorkspaceConfig(): WorkspaceConfig {
  return getCurrent() as WorkspaceConfig
}

/** The open workspace's browser pages. */
export function workspaceBrowser(): BrowserViewManager {
  const { browser } = getWorkspaceConfig()
  if (!browser) throw new Error('This workspace has no browser')
  return browser
}
