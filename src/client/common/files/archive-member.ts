import type { Entry, FileEntry } from '@zip.js/zip.js'

type ArchiveMember = {
  url: string
  /** The file's whole path in the archive. */
  name: string
  /** A larger file is treated as missing. */
  maxBytes: number
}

/** Reads one file out of a zip archive. Of a large archive, only the list of files and this one are read. */
export async function readArchiveMember({ maxBytes, name, url }: ArchiveMember): Promise<Blob | undefined> {
  const { HttpReader, ZipReader } = await import('@zip.js/zip.js')
  // Some programs describe a file differently at its beginning and in the list of files.
  const archive = new ZipReader(new HttpReader(url, { forceRangeRequests: true }), { checkLocalDirectory: false, useWebWorkers: false })
  try {
    const member = (await archive.getEntries()).find(({ filename }) => filename === name)
    if (!isFile(member) || member.uncompressedSize > maxBytes) return undefined
    const chunks: Uint8Array<ArrayBuffer>[] = []
    await member.getData(new WritableStream(collectUpTo(maxBytes, (chunk) => chunks.push(chunk))))
    return new Blob(chunks)
  } catch (error) {
    if (error instanceof TooLargeError) return undefined
    throw error
  } finally {
    await archive.close()
  }
}

export const isFile = (entry?: Entry): entry is FileEntry => entry !== undefined && !entry.directory

export class TooLargeError extends Error {}

/** Stops unpacking if the file is larger than the archive says. */
export function collectUpTo(maxBytes: number, take: (chunk: Uint8Array<ArrayBuffer>) => void): UnderlyingSink<Uint8Array<ArrayBuffer>> {
  let bytes = 0
  return {
    write(chunk) {
      bytes += chunk.byteLength
      if (bytes > maxBytes) throw new TooLargeError('This is larger than may be unpacked')
      take(chunk)
    },
  }
}
