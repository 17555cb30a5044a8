import { readFile } from 'node:fs/promises'
import path from 'node:path'
import { untilAborted } from '@tesselwick/shared/bounded-waits.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { statsAt } from '../../../permissions/places/host-paths.ts'
import type { FailureRecord } from '../../build-once.ts'
import { ensureManagedPython } from '../../python/managed-python.ts'
import { MANAGED_PYTHON_VERSION } from '../../../shell/environment/python-tools-env.ts'
import { failureOf, runUvCommand, type UvCommandRun } from '../../python/run-uv.ts'
import { hasUsableVenv, venvPython } from '../../../shell/environment/virtual-env.ts'
import type { ToolFolders } from '../../../shell/environment/tool-folders.ts'
import { startOfFile } from '../package/start-of-file.ts'
import { BUILD_TIMEOUT_MS, CANCELLED, buildEnvironment, environmentDir, environmentsDir } from './environment.ts'
import { ensureSiteLayer } from './site-layer.ts'
import { shippedSkill } from './trusted-skill.ts'

const [PROJECT_FILE, LOCKFILE] = ['pyproject.toml', 'uv.lock']

type PythonEnvironment = { venv: string; error?: never } | { error: FailureRecord; venv?: never }

/** Where the environment of a skill stands once it is built; nothing for a skill that names no locked Python packages. */
export async function pythonEnvironmentOf(skillDir: string): Promise<string | undefined> {
  const files = [PROJECT_FILE, LOCKFILE].map((name) => path.join(skillDir, name))
  if (!files.every(isReadable)) return undefined
  // One that was removed since, or may not be read, is as good as none.
  const texts = await Promise.all(files.map((file) => readFile(file, 'utf8'))).catch(() => undefined)
  return texts && environmentDir(shippedSkill(skillDir), ['python', MANAGED_PYTHON_VERSION, ...texts])
}

const MAX_PROJECT_BYTES = 32 * 1024 * 1024

/** Reading a pipe in its place, or a file as large as the disk, would hold up everybody. */
function isReadable(file: string): boolean {
  const stats = statsAt(file)
  return stats !== undefined && stats.isFile() && stats.size <= MAX_PROJECT_BYTES
}

/** Sets up the Python packages of a skill. An abort ends only this wait. */
export const ensurePythonEnvironment = (chatId: ChatId, signal: AbortSignal | undefined, skillDir: string): Promise<PythonEnvironment> =>
  untilAborted(ensurePythonEnvironmentHere(chatId, skillDir), signal, () => ({ error: CANCELLED }))

async function ensurePythonEnvironmentHere(chatId: ChatId, skillDir: string): Promise<PythonEnvironment> {
  const target = await pythonEnvironmentOf(skillDir)
  if (!target) {
    const output = `${skillDir} has no ${PROJECT_FILE} and ${LOCKFILE} to build a Python environment from.\n`
    return { error: { exitCode: 1, output } }
  }
  const failure = await buildEnvironment({
    target,
    isUsable: hasUsableVenv,
    build: (folder, tools) => buildPythonEnvironment(chatId, skillDir, folder, tools),
    currentTarget: () => pythonEnvironmentOf(skillDir),
  })
  const error = failure ?? (await ensureSiteLayer())
  return error ? { error } : { venv: target }
}

async function buildPythonEnvironment(
  chatId: ChatId,
  skillDir: string,
  folder: string,
  tools: ToolFolders,
): Promise<FailureRecord | undefined> {
  const missing = await ensureManagedPython()
  if (missing) return missing
  const signal = AbortSignal.timeout(BUILD_TIMEOUT_MS)
  const run = (args: string[], { env, input }: Pick<UvCommandRun, 'env' | 'input'> = {}) => {
    const held = { lockfilePinned: true, buildFolders: tools, writable: [folder] }
    // What changes in the cache must not change here.
    return runUvCommand({ args, chatId, cwd: environmentsDir(), env: { UV_LINK_MODE: 'copy', ...env }, input, signal, ...held })
  }
  const made = await run(['venv', '--relocatable', '--python', MANAGED_PYTHON_VERSION, folder])
  if (made.exitCode !== 0) return failureOf(made)
  const env = await lockedLimit(skillDir)
  const locked = await run(['export', '--locked', '--no-dev', '--no-emit-project', '--project', skillDir], { env })
  if (locked.exitCode !== 0) return failureOf(locked)
  if (!hasRequirements(locked.stdout)) return undefined
  // No chat may write the environment, so that Python could not keep what it compiles later.
  const into = ['pip', 'install', '--compile-bytecode', '--python', venvPython(folder)]
  const installed = await run([...into, '--require-hashes', '--requirement', '-'], { input: locked.stdout })
  return installed.exitCode === 0 ? undefined : failureOf(installed)
}

/** The settings of a lockfile stand before its packages. */
const MAX_SETTINGS_BYTES = 64 * 1024

/**
 * The limit on new releases with which the skill was locked, as every lockfile is that agents make. Under another one, or none, uv
 * takes the lockfile to be out of date.
 */
async function lockedLimit(skillDir: string): Promise<Record<string, string>> {
  const settings = await startOfFile(path.join(skillDir, LOCKFILE), MAX_SETTINGS_BYTES)
  const limit = /^exclude-newer-span = "(.+)"/m.exec(settings) ?? /^exclude-newer = "(.+)"/m.exec(settings)
  return limit ? { UV_EXCLUDE_NEWER: limit[1] } : {}
}

/** Whether any line is more than a comment or an option. */
const hasRequirements = (text: string) => /^[^\S\n]*(?!#|--)\S/m.test(text)
