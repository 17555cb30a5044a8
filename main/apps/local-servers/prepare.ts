import path from 'node:path'
import { messageOf } from '@tesselwick/shared/message-of.ts'
import { fail, ok, type Result } from '@tesselwick/shared/result.ts'
import type { AppManifestOf } from '../../../src/shared/apps/manifest.ts'
import { mkdir } from '../../base/files/own-data.ts'
import type { NativeReach } from '../../base/turns/call-context.ts'
import { getWorkspaceConfig } from '../../base/workspace-config.ts'
import { shellPathReady } from '../../runtimes/login-shell-path.ts'
import { ensureManagedPython } from '../../runtimes/python/managed-python.ts'
import type { Layout } from '../../shell/contracts.ts'
import { uvToolsEnvIn } from '../../shell/environment/python-tools-env.ts'
import { runtimeLayout } from '../../base/runtime-layout.ts'
import { macAppNamed } from '../../base/mac/mac-apps.ts'
import { installNodePackage, SERVER_DATA_FOLDER } from './node-package.ts'
import { claimServerDir } from './server-folder.ts'
import { serverLayout, serverReach } from './server-reach.ts'

type LocalManifest = AppManifestOf<'mcp-local'>

export type LocalLaunch = {
  /** The full path of the program. */
  command: string
  args: readonly string[]
  env: Record<string, string>
  cwd: string
  /** The sandbox rules for the server. `null` for servers that ship with the app, and where programs run without a sandbox. */
  reach: NativeReach | null
}

/** The folders and rules by which its reach was made. What it changes there is watched. */
type Held = { layout: Layout }

/**
 * Gets a server ready to start. Everything that it installs and stores is in a folder of its own, the only place it can reach beyond what
 * agents' programs can. Errors are worded for the agent.
 */
export async function prepareLocalServer(
  manifest: LocalManifest,
  slug: string,
  signal?: AbortSignal,
): Promise<Result<LocalLaunch & Partial<Held>, string>> {
  try {
    await shellPathReady()
    if (manifest.runtime === 'bundled') return bundledLaunch(manifest)
    const folder = await claimServerDir(slug, manifest)
    const cwd = path.join(folder, SERVER_DATA_FOLDER)
    await mkdir(cwd, { recursive: true, mode: 0o700 })
    const layout = await serverLayout(manifest.args)
    const place = { cwd, folder, layout, reach: serverReach(folder, layout) }
    return manifest.runtime === 'python' ? await pythonLaunch(manifest, place) : await nodeLaunch(manifest, place, signal)
  } catch (error) {
    return fail(messageOf(error))
  }
}

type Place = Pick<LocalLaunch, 'cwd' | 'reach'> & Held & { folder: string }

async function nodeLaunch(
  manifest: LocalManifest,
  { folder, ...place }: Place,
  signal?: AbortSignal,
): Promise<Result<LocalLaunch & Held, string>> {
  const entry = await installNodePackage({ ...place, folder, manifest, ...(signal && { signal }) })
  if (!entry.ok) return entry
  const env = { ...ownFolders(folder), ...getWorkspaceConfig().nodeExecEnv }
  return ok({ ...place, command: process.execPath, args: [entry.value, ...(manifest.args ?? [])], env })
}

async function pythonLaunch(
  { args = [], package: name }: LocalManifest,
  { folder, ...place }: Place,
): Promise<Result<LocalLaunch & Held, string>> {
  const failure = await ensureManagedPython()
  if (failure) return fail(`Could not install Python for ${name}: ${failure.output.trim()}`)
  const uv = getWorkspaceConfig().uvBinPath
  return ok({ ...place, command: uv, args: ['tool', 'run', name, ...args], env: uvEnv(folder, uv) })
}

/** Uses nothing of any chat's environment, and no cache that a chat or another server can write to. */
function uvEnv(folder: string, uv: string): Record<string, string> {
  const { python } = runtimeLayout(getWorkspaceConfig().runtimeDir)
  return {
    ...uvToolsEnvIn(path.join(folder, 'caches'), python, Date.now()),
    ...ownFolders(folder),
    PATH: [path.dirname(uv), process.env['PATH']].filter(Boolean).join(path.delimiter),
    TERM: 'dumb',
    // Python is already installed by now, and the server may not change it.
    UV_PYTHON_DOWNLOADS: 'never',
  }
}

/** Where programs store things by default. Their usual folders are closed to a server. */
const ownFolders = (folder: string) => ({
  XDG_CACHE_HOME: path.join(folder, 'caches'),
  XDG_DATA_HOME: path.join(folder, SERVER_DATA_FOLDER),
  XDG_STATE_HOME: path.join(folder, SERVER_DATA_FOLDER),
})

/** A server that ships with the app and reaches one of the Mac's own apps. */
function bundledLaunch({ package: name }: LocalManifest): Result<LocalLaunch, string> {
  const { macAppsServer: server, macHelperBinPath: helper, nodeExecEnv, userDataDir } = getWorkspaceConfig()
  const app = macAppNamed(name)
  if (!app || !server || (app.through === 'helper' && helper === undefined))
    return fail(`This build has no way into ${app?.name ?? name} on this computer.`)
  return ok({
    command: server.command,
    args: [...server.args, app.server],
    env: { ...nodeExecEnv, ...(helper !== undefined && { TESSELWICK_MAC_HELPER: helper }) },
    cwd: userDataDir,
    reach: null,
  })
}

/** What the person reads before they allow a server. Manifests contain no command line, so this is all that runs. */
export function describeLocalLaunch({ args = [], package: name, runtime }: LocalManifest): string {
  if (runtime === 'bundled') return `Tesselwick's own server for ${macAppNamed(name)?.name ?? name}`
  return `the ${runtime === 'node' ? 'npm' : 'PyPI'} package ${name}${args.length ? ` with ${args.map(plainlySpelled).join(' ')}` : ''}`
}

/**
 * Makes invisible characters visible, and those that reverse the text after them. Otherwise the person could read something other than what
 * runs.
 */
const plainlySpelled = (arg: string) => arg.replace(/[\p{Cc}\p{Cf}\p{Zl}\p{Zp}]/gu, (sign) => `\\u{${sign.codePointAt(0)!.toString(16)}}`)
