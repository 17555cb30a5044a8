import { linkSync, lstatSync, mkdirSync, readdirSync, readFileSync, rmSync, statSync, symlinkSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { captureFor } from '../base/capture-exception.ts'

const captureException = captureFor('bin-folder')

/** Records what the folder was last built from. */
const LINKS_RECORD = '.links.json'
/** Programs that need no other files, so a hard link to them works. */
const HARDLINKED = new Set(['rg', 'uv'])

export type ShippedPrograms = {
  /** The app's own program, which can also run scripts. */
  node: string
  /** The script that starts pnpm. */
  pnpm?: string
  /** The folder of the git that ships with the app. */
  gitDir?: string
  rg?: string
  uv?: string
  /** On Windows, the names of the files beside the app's program that it needs to start. */
  startFiles?: string[]
}
type Link = {
  name: string
  targetPath: string
  /** On Windows, identifies the version of the target from which a hard link was made. */
  stamp?: string
}
type BinFolder = {
  binDir: string
  programs: ShippedPrograms
  platform?: NodeJS.Platform
  environment?: Record<string, string | undefined>
}

/**
 * Keeps a folder of links to the programs that ship with the app, and puts it first on the `PATH` of everything that the app starts. Call
 * it once per launch, before rooms add their own programs, because a change empties the folder. A program that can't be linked is left out.
 */
export function setupBinDirectory({ binDir, programs, platform = process.platform, environment = process.env }: BinFolder): string {
  attempt(() => mkdirSync(binDir, { recursive: true }))
  const links = presentLinks(programs, platform)
  const record = JSON.stringify(links)
  if (!linksAreCurrent({ binDir, links, record, platform })) {
    const isClean = cleanBinDirectory(binDir)
    const failed = links.filter(({ name, targetPath }) => {
      const isWindowsNode = name === 'node' && platform === 'win32'
      return !attempt(() =>
        isWindowsNode
          ? linkWindowsNode({ binDir, node: targetPath, startFiles: programs.startFiles })
          : linkDirect({ binDir, name, targetPath, platform }),
      )
    })
    // Without the record, the next launch tries again. By then, a program that held its old file may have ended.
    if (isClean && !failed.length) attempt(() => writeFileSync(path.join(binDir, LINKS_RECORD), record))
  }
  prependBinDirectoryToPath(binDir, environment)
  return binDir
}

type NewLink = { binDir: string; name: string; targetPath: string; platform?: NodeJS.Platform }

/** Links a program that was fetched while the app runs, in place of an earlier version. */
export function linkProgram({ platform = process.platform, ...link }: NewLink): void {
  // Windows doesn't replace a program while it runs. The next launch does.
  if (platform === 'win32' && !attempt(() => rmSync(path.join(link.binDir, `${link.name}.exe`), { force: true }))) return
  linkDirect({ ...link, platform })
}

/** Returns the programs by name, in the order in which they are linked. */
function getBinaryConfigs({ node, pnpm, gitDir, rg, uv }: ShippedPrograms, platform: NodeJS.Platform = process.platform) {
  const git = gitDir && path.join(gitDir, ...(platform === 'win32' ? ['cmd', 'git.exe'] : ['bin', 'git']))
  return Object.entries({ node, pnpm, git, rg, uv }).flatMap(([name, targetPath]) => (targetPath ? [{ name, targetPath }] : []))
}

/** Returns the programs that exist, because a build may ship without some. */
function presentLinks(programs: ShippedPrograms, platform: NodeJS.Platform = process.platform): Link[] {
  return getBinaryConfigs(programs, platform).flatMap((link) => {
    const stats = statSync(link.targetPath, { throwIfNoEntry: false })
    if (!stats) return []
    return [platform === 'win32' ? { ...link, stamp: `${stats.size}-${stats.mtimeMs}` } : link]
  })
}

type Made = { binDir: string; links: Link[]; record: string; platform: NodeJS.Platform }

function linksAreCurrent({ binDir, links, record, platform }: Made): boolean {
  const isThere = (name: string) => lstatSync(path.join(binDir, name), { throwIfNoEntry: false }) !== undefined
  try {
    if (readFileSync(path.join(binDir, LINKS_RECORD), 'utf8') !== record) return false
  } catch {
    return false
  }
  return links.every(({ name }) => (platform === 'win32' ? isThere(`${name}.exe`) || isThere(`${name}.cmd`) : isThere(name)))
}

/** Returns whether the folder is empty now. Windows doesn't remove a program that is running. */
function cleanBinDirectory(binDir: string): boolean {
  let left: string[] = []
  const isRead = attempt(() => {
    left = readdirSync(binDir).filter((name) => !attempt(() => rmSync(path.join(binDir, name), { recursive: true, force: true })))
  })
  return isRead && !left.length
}

type OneLink = { binDir: string; name: string; targetPath: string; platform: NodeJS.Platform }

function linkDirect({ binDir, name, targetPath, platform }: OneLink): void {
  const place = path.join(binDir, name)
  if (platform !== 'win32') {
    rmSync(place, { recursive: true, force: true })
    symlinkSync(targetPath, place)
    return
  }
  // A hard link can't point to another drive, but a shim can.
  if (HARDLINKED.has(name) && attempt(() => linkSync(targetPath, `${place}.exe`))) return
  writeShim(place, targetPath)
}

/**
 * Creates `node.exe`. Without a shell, Windows finds a bare name only as an `.exe`. So `node` is a hard link to the app's program, with the
 * files that it needs beside it.
 */
function linkWindowsNode({ binDir, node, startFiles = [] }: { binDir: string; node: string; startFiles?: string[] }): void {
  const made = [
    { from: node, to: path.join(binDir, 'node.exe') },
    ...startFiles.map((name) => ({ from: path.join(path.dirname(node), name), to: path.join(binDir, name) })),
  ]
  if (attempt(() => made.forEach(({ from, to }) => linkSync(from, to)))) return
  for (const { to } of made) rmSync(to, { force: true })
  writeShim(path.join(binDir, 'node'), node)
}

/** Writes a `.cmd` file that starts a program, or runs a script with the folder's own `node`. */
function writeShim(place: string, targetPath: string) {
  const isScript = /\.[cm]?js$/.test(targetPath)
  // Escaped, because a percent sign would start a variable.
  const target = `"${targetPath.replaceAll('%', '%%')}"`
  writeFileSync(`${place}.cmd`, `@echo off\r\n${isScript ? `node ${target}` : target} %*\r\n`)
}

/** Puts the folder first on the `PATH`. Repeated calls don't add it twice. */
export function prependBinDirectoryToPath(binDir: string, environment: Record<string, string | undefined> = process.env): void {
  const parts = (environment.PATH ?? '').split(path.delimiter).filter(Boolean)
  const place = parts.indexOf(binDir)
  if (place >= 0) parts.splice(place, 1)
  environment.PATH = [binDir, ...parts].join(path.delimiter)
}

/** Returns whether the action succeeded. Failures are logged, so that the rest can go on. */
function attempt(action: () => unknown): boolean {
  try {
    action()
    return true
  } catch (error) {
    captureException(error)
    return false
  }
}
