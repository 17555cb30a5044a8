import path from 'node:path'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { WINDOW_ID } from '@tesselwick/workspace/lib/ids/window-id.ts'
import { currentCall } from '../../base/turns/call-context.ts'
import { getWorkspaceConfig } from '../../base/workspace-config.ts'
import { gitSubprocessEnv } from '../environment/git-isolation.ts'
import { foundManagedPython } from '../environment/found-python.ts'
import { agentPrograms } from '../environment/script-modules/script-modules.ts'
import { nodeToolsEnv } from '../environment/node-tools-env.ts'
import { pythonToolsEnv, uvProgram } from '../environment/python-tools-env.ts'
import { chatTools, toolFoldersEnv } from '../environment/tool-folders.ts'
import { nearestVenv, venvPrograms } from '../environment/virtual-env.ts'
import { runtimeLayout } from '../../base/runtime-layout.ts'
import { RG_DISK_PATH } from '../commands/rg/rg-disk-path.ts'
import type { ShellCommandContext } from '../contracts.ts'
import { FOLDER_VARIABLES } from '../../permissions/places/folder-variables.ts'
import { SHELL_PATH_DIRS } from '../paths/refusals.ts'
import { pathInSandbox, pathOutOfSandbox } from '../paths/sandbox-paths.ts'
import { hostPathOf } from '../paths/spelling.ts'

export type HostCommandContext = { hostCwd: string; env: Record<string, string | undefined> }

/** The folder and environment for a program in the chat's shell. */
export async function resolveCommandContext(
  chatId: ChatId | typeof WINDOW_ID,
  { cwd, env: exported, fs }: Pick<ShellCommandContext, 'cwd' | 'env' | 'fs'>,
  platform: NodeJS.Platform = process.platform,
): Promise<HostCommandContext> {
  const hostCwd = pathOutOfSandbox(hostPathOf(await fs.realpath(cwd).catch(() => cwd)))
  if (!path.isAbsolute(hostCwd)) throw new Error(`${cwd} is no folder of this computer`)
  const own = Object.fromEntries(exported)
  const tools = chatTools(chatId)
  const ownEnv = nearestVenv(chatId, hostCwd)
  const virtualEnv = ownEnv && pathInSandbox(ownEnv)
  const env: Record<string, string | undefined> = {
    ...toolFoldersEnv(tools),
    ...own,
    ...nodeToolsEnv(tools),
    // The computer's own Python keeps the person's settings.
    ...(foundManagedPython() && pythonToolsEnv(tools)),
    TERM: 'dumb',
    UV_PYTHON_DOWNLOADS: 'never',
    ...(virtualEnv && { VIRTUAL_ENV: virtualEnv }),
    PATH: programSearchPath({ exportedPath: own['PATH'], virtualEnv }),
  }
  // A time zone's name, which Windows programs would take for an offset.
  if (platform === 'win32' && env['TZ']?.includes('/')) delete env['TZ']
  for (const name of ['TEMP', 'TMP', 'TMPDIR', ...Object.values(FOLDER_VARIABLES)]) {
    const folder = env[name]
    if (folder) env[name] = hostPathOf(folder)
  }
  return { hostCwd, env: { ...env, ...gitSubprocessEnv(env) } }
}

/**
 * The folders in which to look for a program: those with the agents' own programs, those that the agent put on its shell's PATH, the folder's virtual environment or else the
 * managed Python, the app's own programs, and the computer's.
 */
export function programSearchPath({
  exportedPath,
  virtualEnv,
}: {
  exportedPath?: string | undefined
  virtualEnv?: string | undefined
}): string {
  const folders = [
    ...agentPrograms(currentCall().changes?.isReported ?? true),
    ...foldersAdded(exportedPath),
    ...pythonFolders(virtualEnv),
    runtimeLayout(getWorkspaceConfig().runtimeDir).bin,
    ...(RG_DISK_PATH ? [path.dirname(RG_DISK_PATH)] : []),
    ...(process.env['PATH'] ?? '').split(path.delimiter),
  ]
  return [...new Set(folders.filter(Boolean))].join(path.delimiter)
}

/** The folders that the agent put on its shell's PATH. That begins with those of the shell's own commands, unless a folder was put before. */
export function foldersAdded(exportedPath = ''): string[] {
  const folders = exportedPath.split(':')
  const own = folders.findIndex((_, index) => SHELL_PATH_DIRS.every((each, after) => folders[index + after] === each))
  const isAdded = (folder: string, index: number) => folder !== '' && (index < own || !SHELL_PATH_DIRS.includes(folder))
  return folders.filter(isAdded).map((folder) => hostPathOf(folder))
}

function pythonFolders(virtualEnv: string | undefined): string[] {
  const uv = uvProgram()
  const managed = virtualEnv ? undefined : foundManagedPython()
  return [...(virtualEnv ? [venvPrograms(virtualEnv)] : []), ...(managed ? [path.dirname(managed)] : []), ...(uv ? [path.dirname(uv)] : [])]
}
