import { constants } from 'node:fs'
import { access, stat } from 'node:fs/promises'
import path from 'node:path'
import { openToRead } from '@tesselwick/workspace/lib/files/own-file.ts'
import { pathModuleFor } from '../../../permissions/places/host-paths.ts'
import { pathOutOfSandbox } from '../../paths/sandbox-paths.ts'

/** The extensions of programs if Windows has no other setting. */
const DEFAULT_PATH_EXT = '.COM;.EXE;.BAT;.CMD'

export type ProgramSearch = {
  path: string
  pathExt?: string | undefined
  platform?: NodeJS.Platform
  isProgram?: (hostPath: string) => boolean | Promise<boolean>
}

/** All programs with a name on a PATH, in order. A shell runs the first. */
export async function programsOnPath(
  name: string,
  { isProgram = isProgramFile, path: searchPath, pathExt, platform = process.platform }: ProgramSearch,
): Promise<string[]> {
  if (!name || name.includes('/') || (platform === 'win32' && name.includes('\\'))) return []
  const paths = pathModuleFor(platform)
  const extensions = platform === 'win32' ? extensionsOf(pathExt) : []
  const isWhole = platform !== 'win32' || extensions.includes(paths.extname(name).toLowerCase())
  const names = isWhole ? [name] : extensions.map((extension) => name + extension)
  const found = new Set<string>()
  for (const folder of searchPath.split(paths.delimiter)) {
    if (!paths.isAbsolute(folder)) continue
    for (const candidate of names) {
      const hostPath = pathOutOfSandbox(paths.join(folder, candidate))
      if (!found.has(hostPath) && (await isProgram(hostPath))) found.add(hostPath)
    }
  }
  return [...found]
}

const extensionsOf = (pathExt = DEFAULT_PATH_EXT) =>
  pathExt.split(';').flatMap((extension) => (extension.trim() ? [extension.trim().toLowerCase()] : []))

async function isProgramFile(hostPath: string): Promise<boolean> {
  try {
    if (!(await stat(hostPath)).isFile()) return false
    if (process.platform !== 'win32') await access(hostPath, constants.X_OK)
    return true
  } catch {
    // It is missing or can't be run.
    return false
  }
}

/** The first four bytes of programs: for Linux, and for macOS in both byte orders and for several processors. */
const PROGRAM_STARTS = ['7f454c46', 'feedface', 'feedfacf', 'cefaedfe', 'cffaedfe', 'cafebabe']

/** Whether the system can start a file by itself. All others are scripts for the shell. */
export async function runsNatively(hostPath: string): Promise<boolean> {
  if (!(await isProgramFile(hostPath))) return false
  if (process.platform === 'win32') return extensionsOf(process.env['PATHEXT']).includes(path.extname(hostPath).toLowerCase())
  const file = await openToRead(hostPath)
  try {
    const { buffer, bytesRead } = await file.read(Buffer.alloc(4), 0, 4, 0)
    const start = buffer.subarray(0, bytesRead)
    return start.toString('latin1').startsWith('#!') || PROGRAM_STARTS.includes(start.toString('hex'))
  } finally {
    await file.close()
  }
}
