import { existsSync, mkdirSync } from 'node:fs'
import path from 'node:path'
import { messageOf } from '@tesselwick/shared/message-of.ts'
import { withinTimeout } from '@tesselwick/shared/bounded-waits.ts'
import { getWorkspaceConfig } from '../../base/workspace-config.ts'
import { failureFrom, type FailureRecord } from '../build-once.ts'
import { runtimeLayout } from '../../base/runtime-layout.ts'
import { foundManagedPython } from '../../shell/environment/found-python.ts'
import { MANAGED_PYTHON_VERSION, uvOwnEnv, uvProgram } from '../../shell/environment/python-tools-env.ts'
import { fetchProgram } from '../../shell/fetched-programs.ts'
import { currentShellOutputSink } from '../../shell/output/current-sink.ts'
import { artifactOf } from '../releases/release.ts'
import { failureOf, NO_UV, runOwnUv, type UvResult } from './run-uv.ts'
import { UV_RELEASE } from './uv/uv-release.ts'

type Install = { work: Promise<FailureRecord | undefined>; startedAt: number; failedAt?: number }

/** Keyed by the runtime folder. */
const installs = new Map<string, Install>()
const interpreters = new Map<string, string>()

/** Without a network, not every command should wait for another attempt. */
const RETRY_AFTER_MS = 10 * 60_000

const hasJustFailed = (install: Install | undefined): boolean =>
  install?.failedAt !== undefined && Date.now() - install.failedAt < RETRY_AFTER_MS

/**
 * Installs the Python that agents use, and before it the uv that does this, once per run of the app. Everybody who needs it waits for the
 * same install. Progress is shown to whoever watches the first command.
 */
export function ensureManagedPython(): Promise<FailureRecord | undefined> {
  return currentInstall().work
}

function currentInstall(): Install {
  const { runtimeDir } = getWorkspaceConfig()
  const known = installs.get(runtimeDir)
  if (known && (known.failedAt === undefined || hasJustFailed(known))) return known
  const install: Install = { work: installManagedPython().catch(failureFrom), startedAt: Date.now() }
  void install.work.then((failure) => failure && (install.failedAt = Date.now()))
  installs.set(runtimeDir, install)
  return install
}

/** Whether the managed Python is there or can be installed. Otherwise agents use the computer's own. */
export const mayHaveManagedPython = (): boolean =>
  (uvProgram() !== undefined || fetchesUv()) && !hasJustFailed(installs.get(getWorkspaceConfig().runtimeDir))

/** On a slow connection, nobody should wait longer than this for what the computer's own Python can do. */
const PATIENCE_MS = 30_000
const STILL_INSTALLING: FailureRecord = { exitCode: 1, output: 'Python is still being installed.\n' }

/** Like `ensureManagedPython`, but no longer waits once the installation has taken a while. */
export function managedPythonInTime(): Promise<FailureRecord | undefined> {
  const { startedAt, work } = currentInstall()
  return withinTimeout(work, Math.max(0, startedAt + PATIENCE_MS - Date.now()), () => STILL_INSTALLING)
}

async function installManagedPython(): Promise<FailureRecord | undefined> {
  const sink = currentShellOutputSink()
  // Not awaited: it doesn't matter if a line can't be shown.
  const progress = (line: string) => void Promise.resolve(sink?.(`${line}\n`)).catch(() => {})
  const missing = await ensureUv(progress)
  if (missing) return missing
  if (!foundManagedPython()) progress(`Installing Python ${MANAGED_PYTHON_VERSION}, once for this computer…`)
  const result = await runPythonInstall()
  return result.exitCode === 0 ? undefined : failureOf(result)
}

/** Whether uv is fetched when it is first needed: it neither ships with this build, nor has the person chosen one. */
function fetchesUv(): boolean {
  const { runtimeDir, uvBinPath } = getWorkspaceConfig()
  return uvBinPath !== undefined && path.dirname(uvBinPath) === runtimeLayout(runtimeDir).bin && artifactOf(UV_RELEASE) !== undefined
}

async function ensureUv(progress: (line: string) => void): Promise<FailureRecord | undefined> {
  if (!fetchesUv()) return uvProgram() ? undefined : { exitCode: 127, output: NO_UV }
  const isThere = uvProgram() !== undefined
  const fetched = fetchProgram()('uv', isThere ? () => {} : progress).then(
    () => undefined,
    (error: unknown) => ({ exitCode: 127, output: `uv, which installs Python, could not be fetched: ${messageOf(error)}\n` }),
  )
  // An earlier version serves until the newest is there.
  return isThere ? undefined : fetched
}

/** The app itself runs this, since chats can read the folder but not change it. */
async function runPythonInstall(flags: readonly string[] = []): Promise<UvResult> {
  const args = ['python', 'install', ...flags, '--no-bin', '--no-registry', MANAGED_PYTHON_VERSION]
  return runOwnUv({ args, cwd: pythonFolder(), env: uvOwnEnv() })
}

function pythonFolder(): string {
  const { python } = runtimeLayout(getWorkspaceConfig().runtimeDir)
  mkdirSync(python, { recursive: true })
  return python
}

/** Returns the interpreter of the managed Python, and installs it first if it is missing. */
export async function managedPythonInterpreter(): Promise<string | FailureRecord> {
  const failure = await ensureManagedPython()
  if (failure) return failure
  const { runtimeDir } = getWorkspaceConfig()
  const known = interpreters.get(runtimeDir)
  if (known && existsSync(known)) return known
  const env = { ...uvOwnEnv(), UV_PYTHON_DOWNLOADS: 'never' }
  const found = await runOwnUv({ args: ['python', 'find', '--no-project', MANAGED_PYTHON_VERSION], cwd: pythonFolder(), env })
  const file = found.stdout.trim()
  if (found.exitCode !== 0 || !file) return failureOf(found)
  interpreters.set(runtimeDir, file)
  return file
}
