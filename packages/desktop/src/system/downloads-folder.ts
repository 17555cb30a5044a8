import { readFile } from 'node:fs/promises'
import { homedir } from 'node:os'
import path from 'node:path'

/** Returns the person's own folder for downloads, which may not exist. */
export async function downloadsFolder(platform: NodeJS.Platform = process.platform, home = homedir()): Promise<string> {
  const usual = path.join(home, 'Downloads')
  if (platform !== 'linux') return usual
  // The desktop writes this file, with folder names in the person's language.
  const folders = path.join(process.env.XDG_CONFIG_HOME || path.join(home, '.config'), 'user-dirs.dirs')
  const [, named] = /^\s*XDG_DOWNLOAD_DIR="(.+)"/m.exec(await readFile(folders, 'utf8').catch(() => '')) ?? []
  const folder = named?.replace(/^\$HOME(?=\/|$)/, home)
  return folder && path.isAbsolute(folder) && path.resolve(folder) !== path.resolve(home) ? folder : usual
}
