import { accessSync, constants } from 'node:fs'
import { createRequire } from 'node:module'
import path from 'node:path'
import { chmodSync } from '../../base/files/own-data.ts'

const PACKAGE = 'agent-browser'

const agentBrowserBinary: Readonly<Record<string, string>> = {
  'darwin-arm64': 'bin/agent-browser-darwin-arm64',
  'darwin-x64': 'bin/agent-browser-darwin-x64',
  'linux-arm64': 'bin/agent-browser-linux-arm64',
  'linux-x64': 'bin/agent-browser-linux-x64',
  'linux-musl-arm64': 'bin/agent-browser-linux-musl-arm64',
  'linux-musl-x64': 'bin/agent-browser-linux-musl-x64',
  // Windows on ARM also runs x64 programs.
  'win32-arm64': 'bin/agent-browser-win32-x64.exe',
  'win32-x64': 'bin/agent-browser-win32-x64.exe',
}

/** The path of the program for a system. `resolve` finds a file of a package. */
export function agentBrowserBinaryPath(platform: string, arch: string, resolve: (file: string) => string): string {
  const system = `${platform}-${arch}`
  if (!Object.hasOwn(agentBrowserBinary, system)) throw new Error(`agent-browser has no build for ${system}`)
  return path.join(path.dirname(resolve(`${PACKAGE}/package.json`)), agentBrowserBinary[system])
}

let found: string | undefined

/** The path of the program for this computer, made executable. */
export function agentBrowserPath(): string {
  if (found === undefined) {
    const binary = agentBrowserBinaryPath(systemName(), process.arch, createRequire(import.meta.url).resolve)
    makeExecutable(binary)
    found = binary
  }
  return found
}

/** The folder of the guide that ships with the program. */
export const agentBrowserCoreDocuments = (): string =>
  path.join(path.dirname(createRequire(import.meta.url).resolve(`${PACKAGE}/package.json`)), 'skill-data/core')

/** Some Linux systems use musl as their C library. */
function systemName(): string {
  if (process.platform !== 'linux') return process.platform
  Object.assign(process.report, { excludeNetwork: true }) // Otherwise the report would look up host names.
  const { header } = process.report.getReport() as { header: { glibcVersionRuntime?: string } }
  return header.glibcVersionRuntime === undefined ? 'linux-musl' : 'linux'
}

/** The package's install script would do this, but packages are installed without running scripts. */
function makeExecutable(file: string) {
  if (process.platform === 'win32') return
  try {
    accessSync(file, constants.X_OK)
  } catch {
    chmodSync(file, 0o755)
  }
}
