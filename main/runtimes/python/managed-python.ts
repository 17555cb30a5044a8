import { existsSync, mkdirSync } from 'node:fs'
import { getWorkspaceConfig } from '../../base/workspace-config.ts'
import { failureFrom, type FailureRecord } from '../build-once.ts'
import { runtimeLayout } from '../../base/runtime-layout.ts'
import { MANAGED_PYTHON_VERSION, uvOwnEnv } from '../../shell/environment/python-tools-env.ts'
import { failureOf, runOwnUv, type UvResult } from './run-uv.ts'

/** Keyed by the runtime folder. Holds running and successful installs. A failed one is forgotten, so that the next command tries again. */
const installs = new Map<string, Promise<FailureRecord | undefined>>()
const interpreters = new Map<string, string>()

/** Installs the Python that agents use, once per run of the app. Everybody who needs it waits for the same install. */
export function ensureManagedPython(): Promise<FailureRecord | undefined> {
  const { runtimeDir } = getWorkspaceConfig()
  const known = installs.get(runtimeDir)
  if (known) return known
  const install = installManagedPython().then((failure) => {
    if (failure) installs.delete(runtimeDir)
    return failure
  })
  installs.set(runtimeDir, install)
  return install
}

const installManagedPython = () => runPythonInstall().then((result) => (result.exitCode === 0 ? undefined : failureOf(result)), failureFrom)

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
