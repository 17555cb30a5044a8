import { tmpdir } from 'node:os'
import path from 'node:path'

const SESSION_CWD = 'tesselwick-work'

/**
 * The working folder of every process. Claude Code finds a conversation again only from the folder where it took place, and reads the files
 * there. So this is an empty folder of the app's own.
 */
export function sessionFolder(configDir: string | undefined): string {
  return path.join(configDir ?? tmpdir(), SESSION_CWD)
}
