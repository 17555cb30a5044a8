import path from 'node:path'
import { untilAborted } from '@tesselwick/shared/bounded-waits.ts'
import { readWhole } from '@tesselwick/workspace/lib/files/read-whole.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { FailureRecord } from '../../build-once.ts'
import { ensureManagedPython } from '../../python/managed-python.ts'
import { MANAGED_PYTHON_VERSION } from '../../../shell/environment/python-tools-env.ts'
import { failureOf, runUvCommand, type UvCommandRun } from '../../python/run-uv.ts'
import { hasUsableVenv, venvPython } from '../../../shell/environment/virtual-env.ts'
import type { ToolFolders } from '../../../shell/environment/tool-folders.ts'
import { startOfFile } from '../package/start-of-file.ts'
import { BUILD_TIMEOUT_MS, CANCELLED, buildEnvironment, countedAsInstall, environmentDir, environmentsDir } from './environment.ts'
import { ensureSiteLayer } from './site-layer.ts'
import { shippedSkill } from './trusted-skill.ts'

const [PROJECT_FILE, LOCKFILE] = ['pyproject.toml', 'uv.lock']

const PACKAGE_INDEX = 'https://pypi.org/simple/'

type PythonEnvironment = { venv: string; error?: never } | { error: FailureRecord; venv?: never }

/** The folder of a skill's environment, whether it is built yet or not; undefined if the skill has no locked Python packages. */
export async function pythonEnvironmentOf(skillDir: string): Promise<string | undefined> {
  const files = [PROJECT_FILE, LOCKFILE].map((name) => path.join(skillDir, name))
  // Treat a file that is gone, too large or may not be read as missing.
  const texts = await Promise.all(files.map(async (file) => (await readWhole(file)).toString())).catch(() => undefined)
  return texts && environmentDir(shippedSkill(skillDir), ['python', MANAGED_PYTHON_VERSION, ...texts])
}

/** Installs the Python packages of a skill. An abort ends only this wait. */
export const ensurePythonEnvironment = (chatId: ChatId, signal: AbortSignal | undefined, skillDir: string): Promise<PythonEnvironment> =>
  untilAborted(ensurePythonEnvironmentHere(chatId, skillDir), signal, () => ({ error: CANCELLED }))

async function ensurePythonEnvironmentHere(chatId: ChatId, skillDir: string): Promise<PythonEnvironment> {
  const target = await pythonEnvironmentOf(skillDir)
  if (!target) {
    const output = `${skillDir} has no ${PROJECT_FILE} and ${LOCKFILE} to build a Python environment from.\n`
    return { error: { exitCode: 1, output } }
  }
  // Its failure isn't the skill's, so it isn't remembered as such.
  const missing = hasUsableVenv(target) ? undefined : await ensureManagedPython()
  if (missing) return { error: missing }
  const failure = await buildEnvironment({
    target,
    isUsable: hasUsableVenv,
    build: (folder, tools) => countedAsInstall(skillDir, () => buildPythonEnvironment(chatId, skillDir, folder, tools)),
    currentTarget: () => pythonEnvironmentOf(skillDir),
    registry: PACKAGE_INDEX,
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
  const signal = AbortSignal.timeout(BUILD_TIMEOUT_MS)
  const run = (args: string[], { env, input }: Pick<UvCommandRun, 'env' | 'input'> = {}) => {
    const held = { lockfilePinned: true, buildFolders: tools, writable: [folder] }
    // Copies the files, so that changes to the cache don't reach the environment.
    return runUvCommand({
      args,
      chatId,
      cwd: environmentsDir(),
      env: { UV_HTTP_RETRIES: '1', UV_LINK_MODE: 'copy', ...env },
      input,
      signal,
      ...held,
    })
  }
  const made = await run(['venv', '--relocatable', '--python', MANAGED_PYTHON_VERSION, folder])
  if (made.exitCode !== 0) return failureOf(made)
  const env = await lockedLimit(skillDir)
  const locked = await run(['export', '--locked', '--no-dev', '--no-emit-project', '--project', skillDir], { env })
  if (locked.exitCode !== 0) return failureOf(locked)
  if (!hasRequirements(locked.stdout)) return undefined
  // Compile now: no chat can write to the environment, so Python couldn't save compiled files later.
  const into = ['pip', 'install', '--compile-bytecode', '--python', venvPython(folder)]
  const installed = await run([...into, '--require-hashes', '--requirement', '-'], { input: locked.stdout })
  return installed.exitCode === 0 ? undefined : failureOf(installed)
}

/** The settings in a lockfile come before its packages. */
const MAX_SETTINGS_BYTES = 64 * 1024

/**
 * The date limit for releases with which the skill was locked. Every lockfile made by agents has one. With a different limit or none, uv
 * considers the lockfile outdated.
 */
async function lockedLimit(skillDir: string): Promise<Record<string, string>> {
  const settings = await startOfFile(path.join(skillDir, LOCKFILE), MAX_SETTINGS_BYTES)
  const limit = /^exclude-newer-span = "(.+)"/m.exec(settings) ?? /^exclude-newer = "(.+)"/m.exec(settings)
  return limit ? { UV_EXCLUDE_NEWER: limit[1] } : {}
}

/** Whether any line is something other than a comment or an option. */
const hasRequirements = (text: string) => /^[^\S\n]*(?!#|--)\S/m.test(text)
