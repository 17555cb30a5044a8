import { stat } from 'node:fs/promises'
import path from 'node:path'
import { MAX_PATHS } from '../../../src/shared/outside-links.ts'
import { folderHref } from '../../../src/shared/screen-routes.ts'
import { decodedSegment } from '../../../src/shared/screens/address.ts'
import type { ShowRequest } from '../../../src/shared/window-requests.ts'
import { readRefusalOf } from '../../files/disk/refusals.ts'

/** Returns what the window should do with files that the person opened from outside the app. */
export async function asksOfFiles(files: string[]): Promise<ShowRequest[]> {
  const asks = await Promise.all(files.slice(0, MAX_PATHS).map(askOfFile))
  return files.length > MAX_PATHS ? [...asks, { type: 'notOpened', count: files.length - MAX_PATHS }] : asks
}

/** Returns what the window should do with a path, or with a `file:` address that leads to no path on this computer. */
export async function askOfFile(file: string): Promise<ShowRequest> {
  const address = path.isAbsolute(file) ? undefined : URL.parse(file)
  const name = address ? decodedSegment(path.posix.basename(address.pathname)) : path.basename(file)
  if (address?.host) return { type: 'fileNotOpened', name, why: 'elsewhere' }
  const folder = path.dirname(file)
  switch (await placeOnDisk(file)) {
    case 'folder':
      return { type: 'openScreen', href: folderHref(file) }
    case 'file':
      return { type: 'openFile', hostPath: file }
    case 'closed':
      return { type: 'fileNotOpened', name, why: 'closed' }
    case 'missing':
      return { type: 'missingFile', name, ...((await placeOnDisk(folder)) === 'folder' && { folder }) }
  }
}

async function placeOnDisk(hostPath: string): Promise<'closed' | 'folder' | 'missing' | 'file'> {
  try {
    return (await stat(hostPath)).isDirectory() ? 'folder' : 'file'
  } catch (error) {
    return readRefusalOf(error) ? 'closed' : 'missing'
  }
}
