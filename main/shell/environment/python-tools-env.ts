import { existsSync } from 'node:fs'
import { devNull } from 'node:os'
import path from 'node:path'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { WINDOW_ID } from '@tesselwick/workspace/lib/ids/window-id.ts'
import { getWorkspaceConfig } from '../../base/workspace-config.ts'
import { runtimeLayout } from '../../base/runtime-layout.ts'
import { chatTools, ownHome, sharedTools, toolFoldersEnv, type ToolFolders } from './tool-folders.ts'
import { nearestVenv, venvPrograms } from './virtual-env.ts'

// Variables that restrict uv, and every Python that it starts, to the app's own folders.

/** The only Python version that agents have. */
export const MANAGED_PYTHON_VERSION = '3.12'

/** Most tampered packages are discovered by then. */
const MINIMUM_RELEASE_AGE_MS = 7 * 24 * 60 * 60 * 1000

export type Variables = Record<string, string>

/** The app's uv; undefined if it isn't there yet. */
export function uvProgram(): string | undefined {
  const { uvBinPath } = getWorkspaceConfig()
  return uvBinPath && existsSync(uvBinPath) ? uvBinPath : undefined
}

export function uvToolsEnvIn(caches: string, installDir: string, time: number): Variables {
  return {
    PIP_CONFIG_FILE: devNull,
    PYTHONPYCACHEPREFIX: path.join(caches, 'pycache'),
    UV_CACHE_DIR: path.join(caches, 'uv'),
    UV_EXCLUDE_NEWER: new Date(time - MINIMUM_RELEASE_AGE_MS).toISOString(),
    UV_NO_CONFIG: '1',
    UV_PYTHON_DOWNLOADS: 'automatic',
    UV_PYTHON_INSTALL_DIR: installDir,
    UV_PYTHON_PREFERENCE: 'only-managed',
    UV_TOOL_BIN_DIR: path.join(caches, 'uv-tools', 'bin'),
    UV_TOOL_DIR: path.join(caches, 'uv-tools'),
  }
}

/** Uses the Python that everybody shares. */
export const uvToolsEnv = ({ caches }: ToolFolders, time: number = Date.now()): Variables =>
  uvToolsEnvIn(caches, runtimeLayout(getWorkspaceConfig().runtimeDir).python, time)

/** For work that the app itself does for all chats. */
export const uvOwnEnv = (): Variables => ({ ...toolFoldersEnv(sharedTools()), ...uvToolsEnv(sharedTools()) })

/** Where Python libraries store the models that they download. */
function modelCachesEnv({ caches }: ToolFolders): Variables {
  const models = path.join(caches, 'models')
  return {
    HF_HOME: path.join(models, 'huggingface'),
    NLTK_DATA: path.join(models, 'nltk'),
    TIKTOKEN_CACHE_DIR: path.join(models, 'tiktoken'),
    TORCH_HOME: path.join(models, 'torch'),
  }
}

const searchPath = (...folders: (string | undefined)[]) =>
  [path.dirname(getWorkspaceConfig().uvBinPath), ...folders, process.env['PATH']].filter(Boolean).join(path.delimiter)

/** Added to the environment of programs that uv runs for a chat in a folder. */
export function uvSubprocessEnv(chatId: ChatId | typeof WINDOW_ID, folder: string): Variables {
  const tools = chatTools(chatId)
  const venv = nearestVenv(chatId, folder)
  return {
    ...ownHome(),
    ...toolFoldersEnv(tools),
    ...modelCachesEnv(tools),
    PATH: searchPath(venv && venvPrograms(venv)),
    TERM: 'dumb',
    ...(venv && { VIRTUAL_ENV: venv }),
    ...uvToolsEnv(tools),
    UV_PYTHON_DOWNLOADS: 'never',
  }
}

/** For builds that every chat will use, and that belong to no folder of a chat. */
export function uvBuildSubprocessEnv(tools: ToolFolders): Variables {
  return {
    ...ownHome(),
    ...toolFoldersEnv(tools),
    PATH: searchPath(),
    TERM: 'dumb',
    ...uvToolsEnv(tools),
    UV_PYTHON_DOWNLOADS: 'never',
  }
}

/** The part of these variables that every program in a chat's shell gets, since scripts start `uv` and `python` by name. */
export const pythonToolsEnv = (tools: ToolFolders): Variables => ({ ...modelCachesEnv(tools), ...uvToolsEnv(tools) })
