import { mkdir, readFile, writeFile } from 'node:fs/promises'
import path from 'node:path'
import type { FileEntry } from '@zip.js/zip.js'
import { z } from 'zod'
import { insideFolder } from '../inside-folder.ts'
import { parseManifest } from '../manifest.ts'
import type { CheckedPackage } from './verify-package.ts'

/** Far more than any real extension has. A small package could otherwise unpack to more than the disk holds. */
const MAX_UNPACKED_BYTES = 1024 ** 3

/**
 * Unpacks a package into a new, empty folder and adds the developer's key to its manifest, from which the browser derives the extension's
 * id. On failure, the folder may be incomplete.
 */
export async function unpackPackage({ archive, key }: CheckedPackage, folder: string): Promise<void> {
  // Loaded on demand, since the app rarely unpacks anything.
  const { Uint8ArrayReader, ZipReader } = await import('@zip.js/zip.js')
  // Each name is checked below by the path that it leads to on this computer.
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
