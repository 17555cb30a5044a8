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
import type { z } from 'zod'
import type { HistoryOpening, PersonHistoryRow } from '../../src/shared/browser/history.ts'
import type { AppsConfig } from './apps-config.ts'
import type { BrowserViewManager } from './browser-view-manager.ts'

export { hasWorkspaceConfig, setWorkspaceConfig }

/**
 * The open workspace as every room of the main process reads it: where things lie, and what was
 * handed in at the start. A room that brings a service of its own adds its member to the group that
 * it belongs to.
 */
export type WorkspaceConfig = LibraryWorkspaceConfig & WorkspacePlaces & WorkspaceSwitches & Partial<WorkspaceServices>

type WorkspacePlaces = {
  userDataDir: string
  /** What the app installs for agents' programs on this computer. */
  runtimeDir: string
  /** The app registry and the skills that the app ships. */
  registryDir: string
  systemSkillsDir: string
  /** What the app runs from, and what it starts outside every sandbox. */
  appPlaces?: string[]
  /** The person's folder for what agents make, where it is not the workspace's own. */
  outputDir?: string
  legacyTasksDir?: string
  /** Temporary folders in place of the system's. */
  tempFolders?: string[]
  uvBinPath: string
  pnpmBinPath: string
  macHelperBinPath?: string
  /** How the server of the Mac's own apps starts, in builds that carry it. */
  macAppsServer?: { command: string; args: readonly string[] }
  mxcExecPath?: string
  seatbeltHelperPath?: string
  uutilsDir?: string
}

type WorkspaceSwitches = {
  /** The environment entries with which the app's own program runs scripts. */
  nodeExecEnv: Record<string, string>
  /** Whether native programs are held to a sandbox at all. */
  nativeSandbox: boolean
  /** The person's leave to run programs where no sandbox can hold them. */
  programsWithoutSandbox: () => boolean
  uutilsOutsideSandbox?: true
  reasoningEffort?: string
}

/**
 * Services of rooms, handed in when the workspace opens. A test hands in the few it uses; a room
 * that needs one which is absent says so to its caller.
 */
export type WorkspaceServices = {
  /** Moves a file or folder whole to the system's trash; rejects when it can't. */
  trashItem: (path: string) => Promise<void>
  /** Puts files on the system's clipboard, as a file manager does. */
  copyFiles: (paths: string[]) => Promise<void>
  mayOfferFeedback: () => boolean
  lookUpSentLinkTitles: (prompt: string) => void
  /** On a Mac: where an alias file leads, if it is one. */
  resolveAlias: (path: string) => Promise<string | undefined>
  /** On a Mac: whether macOS lets the app reach another one. */
  macAppAccess: MacAppAccess
  /** The connections to model providers in use, each with the key that is valid right now. */
  getAIProviderConfigs: () => AIProviderConfig[]
  /** Settles once an expired token of that connection was renewed; at once for any other connection. */
  refreshExpiredCredentials: (id: AIProviderConfigId) => Promise<void>
  /** Hears that the provider refused that connection's credentials: an account may have been signed out elsewhere. */
  credentialsRefused: (id: AIProviderConfigId) => void
  reportPlatformRefusal: (refusal: PlatformRefusal) => void
  hostedLimiter: HostedLimiter
  /** Searches the web on the person's account with our platform. */
  webSearch: PlatformSearch
  /** Whether chats on other models search with the platform first, too. */
  isPlatformSearchForEveryModel: () => boolean
  /** What this computer keeps of the workspace's apps. */
  apps: AppsConfig
  browser: BrowserViewManager
  openings: PersonOpenings
  downloads: PersonDownloads
  modelCache: ModelCache
  modelRoutes: ModelRoutesStore
}

/**
 * Where macOS stands on the app reaching another: `unknown` also while that one is closed. `request` has the person asked, if they
 * never were, and waits for the answer.
 */
export type MacAppAccess = (
  app: { bundleId: string },
  options: { request: boolean },
) => Promise<'allowed' | 'not-asked' | 'denied' | 'unknown'>

/** Times in milliseconds, both included. */
type Span = { since: number; until: number; limit?: number }

/** The pages that the person visited and the files that they opened: the list of what they did shows these beside its own log. */
type PersonOpenings = {
  /** The newest first. */
  personHistory(span: Span): PersonHistoryRow[]
  /** Forgets what those rows stand for. */
  removeOpenings(openings: readonly HistoryOpening[]): unknown
  /** Forgets what was visited and opened since then, or all. */
  clear(since?: number): void
}

/** What the person downloaded, for the same list. */
type PersonDownloads = {
  /** Those that ended well, the last one first. */
  downloadsBetween(span: Span): Extract<PersonAction, { kind: 'download' }>[]
  /** Forgets what ended at a path from `since` to `at`. The files stay. */
  removeDownloadsAt(removed: readonly { path: string; since: number; at: number }[]): void
}

/** Holds the person's requests to our platform to the number that it serves at once. */
export type HostedLimiter = {
  /** Waits for a free place; the answered function gives it back. Rejects when the signal aborts. */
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
      /** What the platform answered, if it did. */
      responseBody?: string
    }

/** The last good model list of each connection, by its `cacheIdentifier`. */
export type ModelCache = {
  read(cacheIdentifier: string): AIGatewayModel[] | undefined
  write(cacheIdentifier: string, models: readonly AIGatewayModel[]): void
}

/** The connections by which this computer reaches models whose own connection it lacks. */
export type ModelRoutesStore = {
  read(): ModelRoutes
  remember(key: string, id: AIProviderConfigId): void
}

export function getWorkspaceConfig(): WorkspaceConfig {
  return getCurrent() as WorkspaceConfig
}
