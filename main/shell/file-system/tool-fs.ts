import path from 'node:path'
import { startOfText } from '@tesselwick/shared/cut-text.ts'
import { spelledAsOnDisk } from '@tesselwick/shared/name-variants.ts'
import { fail, ok, type Result } from '@tesselwick/shared/result.ts'
import { formatBytes } from '@tesselwick/shared/format-bytes.ts'
import { messageOf } from '@tesselwick/shared/message-of.ts'
import { codeOf } from '@tesselwick/workspace/lib/files/own-file.ts'
import type { Layout, ShellFileSystem } from '../contracts.ts'
import { hostPathIn, shellPathWithin } from '../paths/layout.ts'
import { normalizePath, shellPath } from '../paths/spelling.ts'
import { MAX_PATH_LENGTH } from './file-error.ts'
import { SANDBOX_MAX_BYTES, shellFs } from './shell-fs.ts'

const MAX_SIMILAR = 3

export type ToolFs = {
  fs: ShellFileSystem
  /** Turns a path that the agent typed into an absolute shell path. */
  resolve: (typed: string) => Result<string>
  /** A resolved path in the form that the agent reads. */
  shown: (resolved: string) => string
  /** The path with its names spelled as on the disk, as far as they exist. */
  existing: (resolved: string) => Promise<string>
  inWorkFolder: (resolved: string) => boolean
  /** The real host path of a file. */
  hostPath: (resolved: string) => Promise<string>
  list: (resolved: string, limit: number) => Promise<{ entries: string[]; truncated: boolean }>
  /** Names similar to that of a missing entry, from the same folder. */
  similar: (resolved: string) => Promise<string[]>
  /** The tool's answer if the disk or the rules refused. */
  failure: (error: unknown, resolved: string) => Promise<Result<never>>
}

type ToolFsOptions = {
  /** What the system's own protection kept a program from changing there, if anything. */
  protectionNote?: (hostPath: string) => Promise<string | undefined>
}

/** The disk for one call of a file tool: that of the shell, with the tools' messages about paths. */
export async function toolFs(layout: Layout, { protectionNote }: ToolFsOptions = {}): Promise<ToolFs> {
  const { fs, listings, refusals } = await shellFs(layout)
  const work = layout.chat.shellRoot
  const home = shellPath(layout.rules.home)

  const shown = (resolved: string) => {
    const below = shellPathWithin(work, normalizePath(resolved))
    return below === null || below === '/' ? resolved : `.${below}`
  }
  const isFolder = async (entry: string) => (await fs.stat(entry)).isDirectory

  return {
    fs,
    shown,
    resolve(typed) {
      const given = typed.trim()
      if (!given) return fail(new Error('Path is required but was not provided'))
      if (given.length > MAX_PATH_LENGTH) return fail(new Error(`The path is too long: ${startOfText(given, 200)}…`))
      return ok(
        fs.resolvePath(
          work,
          shellPath(given).replace(/^~(?=\/|$)/, () => home),
        ),
      )
    },
    async existing(resolved) {
      if (await fs.exists(resolved)) return resolved
      const notes = [...refusals]
      const { at } = await spelledAsOnDisk(resolved, {
        isThere: (given) => fs.exists(given),
        // Listing a folder could make macOS ask the person.
        names: async (folder) => (process.platform === 'darwin' ? undefined : fs.readdir(folder).catch(() => undefined)),
      })
      // Drop the messages about places that were only looked at here. They would send the agent to folders that it doesn't need.
      refusals.clear()
      if (at === resolved) for (const note of notes) refusals.add(note)
      return at
    },
    inWorkFolder: (resolved) => shellPathWithin(work, normalizePath(resolved)) !== null,
    hostPath: async (resolved) => hostPathIn(layout, await fs.realpath(resolved)),
    async list(resolved, limit) {
      listings.count = 0
      const names = (await fs.readdir(resolved)).toSorted((one, other) => one.localeCompare(other))
      const entries = names.slice(0, limit).map(async (name) => {
        // An entry that can't be looked at is still listed.
        const isDirectory = await isFolder(path.posix.join(resolved, name)).catch(() => false)
        return isDirectory ? `${name}/` : name
      })
      return { entries: await Promise.all(entries), truncated: names.length > limit }
    },
    async similar(resolved) {
      listings.count = 1
      const folder = path.posix.dirname(resolved)
      try {
        const alike = (await fs.readdir(folder)).filter((name) => isAlike(name, path.posix.basename(resolved)))
        return alike.slice(0, MAX_SIMILAR).map((name) => path.posix.normalize(shown(path.posix.join(folder, name))))
      } catch {
        // If the folder is missing or closed, there is nothing to suggest.
        return []
      } finally {
        refusals.clear()
      }
    },
    async failure(error, resolved) {
      if (refusals.size > 0) {
        const notes = [...refusals].join('\n')
        refusals.clear()
        return fail(new Error(notes))
      }
      const protection = await protectionNote?.(hostPathIn(layout, resolved))
      return fail(new Error([errnoMessage(error, shown(resolved)), protection].filter(Boolean).join('\n')))
    },
  }
}

function isAlike(name: string, wanted: string) {
  const [one, other] = [name.toLowerCase(), wanted.toLowerCase()]
  return one.includes(other) || other.includes(one) || path.posix.parse(one).name === path.posix.parse(other).name
}

/** The message for a failure that the rules didn't explain. */
function errnoMessage(error: unknown, shown: string): string {
  const message = messageOf(error)
  switch (codeOf(error)) {
    case 'EACCES':
      return /symlink|resolves outside/i.test(message)
        ? `${shown}: Permission denied. It is reached through a symbolic link, which is not followed inside a folder; use the path the link leads to (\`readlink\` prints it).`
        : `${shown}: Permission denied.`
    case 'EFBIG':
      return `${shown} is too large to read whole: the limit is ${formatBytes(SANDBOX_MAX_BYTES)}. Search it with \`rg\`, or read the part you need with a script.`
    case 'EISDIR':
      return `Path is a directory, not a file: ${shown}`
    case 'ENOENT':
      return `${shown}: No such file or directory.`
    case 'ENOTDIR':
      return `${shown}: Not a directory. Part of the path is a file.`
    case 'EROFS':
      return `${shown} is on a read-only file system. Write in your work folder, or a folder the person names.`
    default:
      return `${shown}: ${message}`
  }
}
