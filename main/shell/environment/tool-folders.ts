import path from 'node:path'
import { chatToolsDir } from '@tesselwick/workspace/lib/files/open-places.ts'
import { getWorkspaceConfig } from '../../base/workspace-config.ts'
import { runtimeLayout } from '../../base/runtime-layout.ts'

/**
 * Where programs keep downloads and settings. Whoever can write there decides what runs for everybody who uses them. So each chat has its
 * own folders, and only the app fills those that chats share.
 */
export type ToolFolders = { caches: string; config: string }

export const toolFoldersIn = (folder: string): ToolFolders => ({ caches: path.join(folder, 'caches'), config: path.join(folder, 'config') })

/** A chat's tasks share the chat's folders. */
export const chatTools = (chatId: string): ToolFolders => toolFoldersIn(chatToolsDir(chatId))

/** The folders for what the app builds for all chats. */
export function sharedTools(): ToolFolders {
  const { buildCaches, buildConfig } = runtimeLayout(getWorkspaceConfig().runtimeDir)
  return { caches: buildCaches, config: buildConfig }
}

/** The app's own home folder, for programs that would otherwise read their settings from one that the agent exported. */
export const ownHome = (): Record<string, string> => (process.env['HOME'] ? { HOME: process.env['HOME'] } : {})

/** Variables that tell programs about these folders: the common ones, and those of programs that don't follow them on every system. */
export function toolFoldersEnv({ caches, config }: ToolFolders): Record<string, string> {
  const inCaches = (name: string) => path.join(caches, name)
  return {
    XDG_CACHE_HOME: caches,
    XDG_CONFIG_HOME: config,
    XDG_DATA_HOME: path.join(config, 'share'),
    XDG_STATE_HOME: path.join(config, 'state'),
    CARGO_HOME: inCaches('cargo'),
    CYPRESS_CACHE_FOLDER: inCaches('cypress'),
    DENO_DIR: inCaches('deno'),
    GOCACHE: inCaches('go-build'),
    GOPATH: inCaches('go'),
    PIP_CACHE_DIR: inCaches('pip'),
    PLAYWRIGHT_BROWSERS_PATH: inCaches('ms-playwright'),
    POETRY_CACHE_DIR: inCaches('pypoetry'),
    PRE_COMMIT_HOME: inCaches('pre-commit'),
    PUPPETEER_CACHE_DIR: inCaches('puppeteer'),
    SE_CACHE_PATH: inCaches('selenium'),
    YARN_CACHE_FOLDER: inCaches('yarn'),
  }
}
