import { existsSync } from 'node:fs'
import { mkdtemp, realpath } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { getWorkspaceConfig } from '../../../base/workspace-config.ts'
import { appNativeReach } from '../../../shell/sandbox/wrap.ts'
import { buildOnce, tryToRemoveFolder, type FailureRecord } from '../../build-once.ts'
import { runtimeLayout } from '../../../base/runtime-layout.ts'
import { sharedTools } from '../../../shell/environment/tool-folders.ts'
import { MANAGED_PYTHON_VERSION, uvToolsEnv } from '../../../shell/environment/python-tools-env.ts'
import { failureOf, runOwnUv, runToEnd } from '../run-uv.ts'
import { baseRoot } from './base-record.ts'
import { PYTHON_BASE_SPEC, specText } from './base-spec.ts'

const RESOLVE_TIMEOUT_MS = 2 * 60 * 1000
const INSTALL_TIMEOUT_MS = 8 * 60 * 1000
const SMOKE_TIMEOUT_MS = 60 * 1000

type AppUvOptions = { timeoutMs: number; now: number; input?: string }

/** Only for runs that execute no code of packages. They use a cache that no chat can write to. */
function runAppUv(args: readonly string[], { input, now, timeoutMs }: AppUvOptions) {
  // Keep compiled files with the packages.
  const { PYTHONPYCACHEPREFIX: _, ...tools } = uvToolsEnv(sharedTools(), now)
  const env = {
    ...tools,
    UV_CACHE_DIR: path.join(baseRoot(), 'cache'),
    UV_PYTHON_DOWNLOADS: 'never',
  }
  return runOwnUv({ args, cwd: baseRoot(), env, input, signal: AbortSignal.timeout(timeoutMs) })
}

/** The newest versions that fit together, pinned by uv. Each is at least a week old. */
export async function resolveSpec(now: number): Promise<string | FailureRecord> {
  const args = ['pip', 'compile', '--python', MANAGED_PYTHON_VERSION, '--no-build', '--no-header', '--no-annotate', '--quiet', '-']
  const resolved = await runAppUv(args, { now, input: specText(), timeoutMs: RESOLVE_TIMEOUT_MS })
  const pins = resolved.stdout.trim()
  return resolved.exitCode === 0 && pins ? `${pins}\n` : failureOf(resolved)
}

/** Installs a set unless it exists. It is moved into place only after all its packages have loaded. */
export const installSet = (name: string, pins: string, now: number): Promise<FailureRecord | undefined> =>
  buildOnce(path.join(baseRoot(), name), existsSync, async (building) => {
    const into = ['pip', 'install', '--target', building, '--python', MANAGED_PYTHON_VERSION]
    // Compile now: no chat can write to the set, so Python couldn't save compiled files later.
    const args = [...into, '--no-build', '--compile-bytecode', '--requirement', '-']
    const installed = await runAppUv(args, { now, input: pins, timeoutMs: INSTALL_TIMEOUT_MS })
    return installed.exitCode === 0 ? importEverything(building, now) : failureOf(installed)
  })

/** Loads every package once. This runs the packages' own code, so it is restricted to a folder of its own. */
async function importEverything(folder: string, now: number): Promise<FailureRecord | undefined> {
  const found = await runAppUv(['python', 'find', MANAGED_PYTHON_VERSION], { now, timeoutMs: SMOKE_TIMEOUT_MS })
  const interpreter = found.stdout.trim()
  if (found.exitCode !== 0 || !interpreter) return failureOf(found)
  const temporary = await realpath(await mkdtemp(path.join(tmpdir(), 'python-base-')))
  try {
    const imports = PYTHON_BASE_SPEC.map(({ smoke }) => `import ${smoke}`)
    const code = ['import sys', `sys.path.append(${JSON.stringify(folder)})`, ...imports].join('; ')
    const reach = appNativeReach([temporary])
    const { python, pythonBase } = runtimeLayout(getWorkspaceConfig().runtimeDir)
    const tested = await runToEnd(interpreter, {
      args: ['-I', '-B', '-c', code],
      cwd: temporary,
      env: { MPLBACKEND: 'Agg', TMPDIR: temporary },
      reach: reach && { ...reach, readOnly: [...reach.readOnly, python, pythonBase] },
      signal: AbortSignal.timeout(SMOKE_TIMEOUT_MS),
    })
    return tested.exitCode === 0 ? undefined : failureOf(tested)
  } finally {
    await tryToRemoveFolder(temporary)
  }
}
