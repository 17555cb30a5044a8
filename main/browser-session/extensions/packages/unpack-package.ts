import { mkdir, readFile, writeFile } from 'node:fs/promises'
import path from 'node:path'
import type { FileEntry } from '@zip.js/zip.js'
import { z } from 'zod'
import { insideFolder } from '../inside-folder.ts'
import { parseManifest } from '../manifest.ts'
import type { CheckedPackage } from './verify-package.ts'

/** Far more than any extension has; a small package may unpack to more than the disk holds. */
const MAX_UNPACKED_BYTES = 1024 ** 3

/**
 * Writes the files of a package into a new, empty folder, and the developer's key into its manifest: the browser gives the
 * extension its id by that. What fails midway leaves the folder partly written.
 */
export async function unpackPackage({ archive, key }: CheckedPackage, folder: string): Promise<void> {
  // Few starts of the app unpack anything.
  const { Uint8ArrayReader, ZipReader } = await import('@zip.js/zip.js')
  // Each name is checked below, by where it leads on this computer.
  const reader = new ZipReader(new Uint8ArrayReader(archive), { useWebWorkers: false, filenameValidation: 'tolerant' })
  try {
    let left = MAX_UNPACKED_BYTES
    for (const entry of await reader.getEntries()) {
      const place = insideFolder(folder, entry.filename)
      if (!place) throw new Error('the package names a file outside its folder')
      if (entry.directory) await mkdir(place, { recursive: true })
      else {
        const bytes = await unpack(entry, left)
        left -= bytes.length
        await mkdir(path.dirname(place), { recursive: true })
        await writeFile(place, bytes)
      }
    }
  } finally {
    await reader.close()
  }
  const file = path.join(folder, 'manifest.json')
  const manifest = z.record(z.string(), z.unknown()).parse(parseManifest(await readFile(file, 'utf8')))
  await writeFile(file, JSON.stringify({ ...manifest, key: Buffer.from(key).toString('base64') }, null, 2))
}

async function unpack(entry: FileEntry, maxBytes: number): Promise<Buffer> {
  const chunks: Uint8Array[] = []
  let bytes = 0
  const sink = new WritableStream<Uint8Array>({
    write(chunk) {
      bytes += chunk.byteLength
      if (bytes > maxBytes) throw new Error('the package unpacks to more than an extension may hold')
      chunks.push(chunk)
    },
  })
  await entry.getData(sink)
  return Buffer.concat(chunks)
}
