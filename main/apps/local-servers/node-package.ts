import { existsSync } from 'node:fs'
import { realpath } from 'node:fs/promises'
import path from 'node:path'
import { untilAborted } from '@tesselwick/shared/bounded-waits.ts'
import { isAtOrIn } from '@tesselwick/shared/host-path-within.ts'
import { fail, ok, type Result } from '@tesselwick/shared/result.ts'
import { readWhole } from '@tesselwick/workspace/lib/files/read-whole.ts'
import { z } from 'zod'
import type { AppManifestOf } from '../../../src/shared/apps/manifest.ts'
import { readdir, writeFile } from '../../base/files/own-data.ts'
import type { NativeReach } from '../../base/turns/call-context.ts'
import { removeTree } from '../../base/files/remove-tree.ts'
import { getWorkspaceConfig } from '../../base/workspace-config.ts'
import { pnpmEnvironment, pnpmResult } from '../../runtimes/node-runs.ts'
import { apartFromCalls } from '../../runtimes/python/run-uv.ts'
import { watchingPrograms } from '../../shell/commands/git/made-repositories.ts'
import type { Layout } from '../../shell/contracts.ts'
import { sharedTools } from '../../shell/environment/tool-folders.ts'
import { launchNative } from '../../shell/launch/launch-native.ts'
import { withoutVersion } from '../connections/credentials.ts'
import { forgetWritten, keepWritten, packageFiles, packageHome, returnWritten, WRITTEN_FOLDER } from './written-files.ts'

const INSTALL_TIMEOUT_MS = 5 * 60_000
/** Holds the package and version whose install last succeeded, followed by the files that came with it, one a line. */
const INSTALLED_MARKER = 'installed'
const TOLD_LENGTH = 400

type Install = {
  folder: string
  layout: Layout
  manifest: Pick<AppManifestOf<'mcp-local'>, 'package'>
  reach: NativeReach | null
  signal?: AbortSignal
}

const installs = new Map<string, Promise<Result<string, string>>>()

/**
 * Returns the file that starts a server. Installs its package first if the folder holds none, or another one. Calls for one server take
 * turns, so that they share an install. Aborting a call only ends its wait.
 */
export function installNodePackage({ signal, ...install }: Install): Promise<Result<string, string>> {
  const before = installs.get(install.folder) ?? Promise.resolve()
  const turn = before
    .then(() => ensurePackage(install))
    .catch((error: unknown) => fail(String(error instanceof Error ? error.message : error)))
  installs.set(install.folder, turn)
  return untilAborted(turn, signal)
}

async function ensurePackage(install: Omit<Install, 'signal'>): Promise<Result<string, string>> {
  const { folder, layout, manifest } = install
  const name = withoutVersion(manifest.package)
  const [installed] = await readMarker(folder)
  const standing = installed === manifest.package ? await entryFile(folder, name) : undefined
  // What pnpm says and changes doesn't belong to the command that happened to need the install.
  return standing?.ok ? standing : apartFromCalls(() => watchingPrograms(layout, () => installAnew(install, name)))
}

async function installAnew(install: Omit<Install, 'signal'>, name: string): Promise<Result<string, string>> {
  const { folder, manifest, reach } = install
  const server = { folder, name, reach }
  // The previous server could have left settings for pnpm here, or links in place of the files written now.
  await removePackages(folder, reach)
  const failure = await addPackage(install)
  if (failure !== undefined) return fail(failure)
  const entry = await entryFile(folder, name)
  if (!entry.ok) return entry
  const files = await packageFiles(folder, name)
  await returnWritten(server)
  await writeFile(path.join(folder, INSTALLED_MARKER), [manifest.package, ...files].join('\n'), { flag: 'wx' })
  await forgetWritten(folder)
  return entry
}

/** Where a server runs and keeps its data. Its next version finds the data there. */
export const SERVER_DATA_FOLDER = 'data'

const readMarker = (folder: string): Promise<string[]> =>
  readWhole(path.join(folder, INSTALLED_MARKER)).then(
    (text) => text.toString().split('\n'),
    () => [],
  )

/** Deletes everything in a server's folder except what the server itself stored. */
export async function removePackages(folder: string, reach: NativeReach | null): Promise<void> {
  const [installed, ...shipped] = await readMarker(folder)
  if (installed !== undefined) await keepWritten({ folder, name: withoutVersion(installed), reach }, shipped)
  // From here on, the files put aside are the only copy, also for a later attempt after a failure.
  await removeTree(path.join(folder, INSTALLED_MARKER))
  for (const name of await readdir(folder))
    if (name !== SERVER_DATA_FOLDER && name !== WRITTEN_FOLDER) await removeTree(path.join(folder, name))
}

/** Installs the package. Returns the reason if that fails. */
async function addPackage({ folder, manifest: { package: specifier }, reach }: Omit<Install, 'signal'>): Promise<string | undefined> {
  const project = { name: 'tesselwick-app-server', private: true, version: '0.0.0' }
  await writeFile(path.join(folder, 'package.json'), `${JSON.stringify(project, undefined, 2)}\n`, { flag: 'wx' })

  const { nodeExecEnv, pnpmBinPath } = getWorkspaceConfig()
  const tools = sharedTools()
  const args = ['add', specifier, '--ignore-workspace']
  const env = {
    ...pnpmEnvironment({
      tools,
      pnpmLogLevel: 'error',
      pnpmConfig: {
        // The server may change its package's files, so these must not be shared with the cache.
        pnpm_config_enable_global_virtual_store: 'false',
        pnpm_config_package_import_method: 'clone-or-copy',
        pnpm_config_strict_dep_builds: 'false',
      },
    }),
    ...nodeExecEnv,
  }
  const timeout = AbortSignal.timeout(INSTALL_TIMEOUT_MS)
  const held = reach && {
    ...reach,
    readOnly: [...reach.readOnly, tools.config],
    readWrite: [...reach.readWrite, tools.caches],
  }
  const { exitCode, stderr, stdout } = await pnpmResult(
    args,
    launchNative({
      program: process.execPath,
      args: [pnpmBinPath, ...args],
      cwd: folder,
      env,
      reach: held,
      signal: timeout,
      stdout: 'read',
      stderr: 'read',
    }),
  )
  if (exitCode === 0) return undefined
  const output = stderr.trim() || stdout.trim()
  const [reason] = /\[?ERR_PNPM.*/s.exec(output) ?? []
  const told = reason?.slice(0, TOLD_LENGTH) ?? output.slice(-TOLD_LENGTH)
  return `Could not install ${specifier} from npm: ${told || `pnpm exited ${timeout.aborted ? 'without a code' : exitCode}`}`
}

const PackageSchema = z.object({
  bin: z.union([z.string(), z.record(z.string(), z.string())]).optional(),
  main: z.string().optional(),
})

/** The file behind the package's own command. Starting it directly avoids the shim, which would look for an interpreter. */
async function entryFile(folder: string, name: string): Promise<Result<string, string>> {
  const home = packageHome(folder, name)
  const described = await describedPackage(folder, home).catch((error: unknown) => String(error instanceof Error ? error.message : error))
  if (typeof described === 'string') return fail(`Installed ${name} but could not read its package.json: ${described}`)
  const { bin, main } = described
  const entry = (typeof bin === 'string' ? bin : Object.values(bin ?? {})[0]) ?? main ?? 'index.js'
  const file = path.join(home, entry)
  if (isAtOrIn(home, file) && existsSync(file)) return ok(file)
  return fail(`${name} does not ship the entry point it declares (${entry}), so there is nothing to run.`)
}

async function describedPackage(folder: string, home: string) {
  const file = await realpath(path.join(home, 'package.json'))
  if (!isAtOrIn(await realpath(folder), file)) throw new Error('it lies outside the folder of the server')
  return PackageSchema.parse(JSON.parse((await readWhole(file)).toString()))
}
