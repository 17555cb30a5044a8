import { writeFile } from 'node:fs/promises'
import { setAttribute } from '@tesselwick/workspace/lib/files/attributes.ts'
import { runProgram } from '../../base/run-program.ts'

/** How Windows marks files from the internet: zone 3 is the internet. */
const ZONE = '[ZoneTransfer]\r\nZoneId=3\r\n'
const XATTR_TIMEOUT_MS = 5000

/**
 * Marks a finished download, so that the system asks before running it, and a page among them reads no other files (`page-contents.ts`). The
 * browser marks what it saves, but the mark can get lost when the file is moved to its place, and on Linux it sets none.
 */
export async function markDownloaded(
  file: string,
  address: string,
  platform: NodeJS.Platform = process.platform,
  run = runProgram,
): Promise<void> {
  if (platform === 'win32') await writeFile(`${file}:Zone.Identifier`, ZONE)
  // The rest of the address may hold a login.
  if (platform === 'linux') setAttribute(file, 'user.xdg.origin.url', URL.parse(address)?.origin ?? '')
  if (platform !== 'darwin') return
  const seconds = Math.floor(Date.now() / 1000).toString(16)
  const value = `0081;${seconds};Tesselwick;`
  const { code, stderr } = await run('xattr', ['-w', 'com.apple.quarantine', value, file], { timeoutMs: XATTR_TIMEOUT_MS })
  if (code !== 0) throw new Error(stderr.trim() || 'xattr gave no answer')
}
