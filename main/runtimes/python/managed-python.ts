import { existsSync, mkdirSync } from 'node:fs'
import { getWorkspaceConfig } from '../../base/workspace-config.ts'
import { failureFrom, type FailureRecord } from '../build-once.ts'
import { runtimeLayout } from '../../base/runtime-layout.ts'
import { MANAGED_PYTHON_VERSION, uvOwnEnv } from '../../shell/environment/python-tools-env.ts'
import { failureOf, runOwnUv, type UvResult } from './run-uv.ts'

/** By the runtime's folder. Pending, or settled with nothing: a failed install is forgotten, so that the next command tries again. */
const installs = new Map<string, Promise<FailureRecord | undefined>>()
const interpreters = new Map<string, string>()

/** Installs the Python that agents use, once for a run of the app; all who need it wait for the same install. */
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

/** The app does this itself, since every chat reads the folder and none may change it. */
async function runPythonInstall(flags: readonly string[] = []): Promise<UvResult> {
  const args = ['python', 'install', ...flags, '--no-bin', '--no-registry', MANAGED_PYTHON_VERSION]
  return runOwnUv({ args, cwd: pythonFolder(), env: uvOwnEnv() })
}

function pythonFolder(): string {
  const { python } = runtimeLayout(getWorkspaceConfig().runtimeDir)
  mkdirSync(python, { recursive: true })
  return python
}

/** Installs the managed Python where it is missing, and answers its interpreter. */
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
