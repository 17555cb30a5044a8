import { homedir } from 'node:os'
import path from 'node:path'
import { userDirs } from './user-dirs.ts'

/** Returns the person's own folder for downloads, which may not exist. */
export async function downloadsFolder(platform: NodeJS.Platform = process.platform, home = homedir()): Promise<string> {
  const { downloads } = platform === 'linux' ? await userDirs(home).catch(() => ({ downloads: undefined })) : {}
  return downloads ?? path.join(home, 'Downloads')
}
