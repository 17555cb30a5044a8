import { tmpdir } from 'node:os'
import path from 'node:path'

const SESSION_CWD = 'tesselwick-work'

/**
 * The folder that every process works in. Claude Code finds a conversation again only from where it was held, and reads what lies
 * there: so it is a folder of the app's own in which nothing lies.
 */
export function sessionFolder(configDir: string | undefined): string {
  return path.join(configDir ?? tmpdir(), SESSION_CWD)
}
