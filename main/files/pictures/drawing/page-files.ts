import type { FileHandle } from 'node:fs/promises'
import type { DrawnFile } from '@tesselwick/desktop/types/drawing.ts'
import { openToRead } from '@tesselwick/workspace/lib/files/own-file.ts'
import { getMimeType } from '../../../uploads/mime-type.ts'
import type { LocalPage, LocalPageServices } from '../../local-pages.ts'
import { hostPathOfUrlPath } from '../../view-rule.ts'

/** Of the page itself, whose beginning is all that its picture shows. */
const PAGE_BYTES_MAX = 8 * 1024 * 1024
/** Of each file that it loads. A larger one is a film or no picture's business. */
const FILE_BYTES_MAX = 24 * 1024 * 1024

/** The path in a page's address that names a file of this computer. */
export const urlPathOf = (hostPath: string): string => (hostPath.startsWith('/') ? hostPath : `/${hostPath.replaceAll('\\', '/')}`)

/** Reads what a drawn page asks for, as far as it may have it. */
export const filesOfPage =
  (path: string, page: LocalPage | undefined, { viewRule }: Pick<LocalPageServices, 'viewRule'>) =>
  async (urlPath: string): Promise<DrawnFile | undefined> => {
    const asked = hostPathOfUrlPath(urlPath, viewRule())
    const file = asked && (await page?.open(asked))
    if (!file) return undefined
    const { bytes, cut } = await startOf(file, asked === path ? PAGE_BYTES_MAX : FILE_BYTES_MAX)
    return cut && asked !== path ? undefined : { type: getMimeType(asked), body: bytes }
  }

/** A file's first bytes, and whether it goes on after them. Only a regular file on a disk that answers is opened. */
export async function readStart(
  hostPath: string,
  count: number,
  { disk }: Pick<LocalPageServices, 'disk'>,
): Promise<{ bytes: Uint8Array; cut: boolean }> {
  if (!(await disk.look('regularFile', { at: hostPath }))) throw new Error(`${hostPath} is not a file`)
  return startOf(await openToRead(hostPath), count)
}

async function startOf(file: FileHandle, count: number): Promise<{ bytes: Uint8Array; cut: boolean }> {
  try {
    const { size } = await file.stat()
    const bytes = Buffer.alloc(Math.min(size, count))
    let end = 0
    for (let read = -1; end < bytes.length && read !== 0; end += read)
      read = (await file.read(bytes, end, bytes.length - end, end)).bytesRead
    return { bytes: bytes.subarray(0, end), cut: size > count }
  } finally {
    await file.close()
  }
}
