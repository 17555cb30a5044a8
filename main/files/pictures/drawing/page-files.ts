import type { FileHandle } from 'node:fs/promises'
import type { DrawnFile } from '@tesselwick/desktop/types/drawing.ts'
import { openToRead } from '@tesselwick/workspace/lib/files/own-file.ts'
import { getMimeType } from '../../../uploads/mime-type.ts'
import { agentsPage } from '../../agents-pages.ts'
import type { LocalPage, LocalPageServices } from '../../local-pages.ts'
import { hostPathOfUrlPath } from '../../view-rule.ts'

/** The limit for the page itself. Its picture shows only the beginning. */
const PAGE_BYTES_MAX = 8 * 1024 * 1024
/** The limit for each file that the page loads. Larger ones are films, or don't matter for a picture. */
const FILE_BYTES_MAX = 24 * 1024 * 1024

/** The path by which a page's address names a file on this computer. */
export const urlPathOf = (hostPath: string): string => (hostPath.startsWith('/') ? hostPath : `/${hostPath.replaceAll('\\', '/')}`)

/** Reads the files that a drawn page asks for, if it may have them. */
export const filesOfPage =
  (path: string, page: LocalPage | undefined, { viewRule }: Pick<LocalPageServices, 'viewRule'>) =>
  async (urlPath: string): Promise<DrawnFile | undefined> => {
    const asked = hostPathOfUrlPath(urlPath, viewRule())
    const file = asked && (await page?.open(asked, (place) => place === page.real || (agentsPage(page.real)?.mayShow(place) ?? true)))
    if (!file) return undefined
    const { bytes, cut } = await startOf(file, asked === path ? PAGE_BYTES_MAX : FILE_BYTES_MAX)
    return cut && asked !== path ? undefined : { type: getMimeType(asked), body: bytes }
  }

/** A file's first bytes, and whether there are more. Opens only regular files on disks that answer. */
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
