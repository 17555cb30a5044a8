import path from 'node:path'
import { TextReader, Uint8ArrayReader, Uint8ArrayWriter, ZipReader, ZipWriter, type Entry, type FileEntry } from '@zip.js/zip.js'
import { attribute, startTags } from './xml-text.ts'

/** More than the sheets of any real workbook. A small file could unpack to more than fits into memory. */
const MAX_READ_BYTES = 400 * 1024 * 1024

/** An office document: a zip archive of parts, many of which are XML. */
export class ZipPackage {
  readonly #entries: ReadonlyMap<string, Entry>
  /** A limit for all parts together, since a workbook may use one part for thousands of its sheets. */
  #left = MAX_READ_BYTES

  private constructor(entries: readonly Entry[]) {
    this.#entries = new Map(entries.map((entry) => [entry.filename, entry]))
  }

  /** Reads only the list of parts. Each part is unpacked when needed. */
  static async read(bytes: Uint8Array): Promise<ZipPackage> {
    // Some programs describe a part differently at its beginning and in the list of parts. Office opens such files, too.
    const reader = new ZipReader(new Uint8ArrayReader(bytes), { checkLocalDirectory: false, useWebWorkers: false })
    const entries = await reader.getEntries()
    // Entries that share their bytes would make a copy many times as large as the archive.
    const packed = entries.reduce((sum, { compressedSize }) => sum + compressedSize, 0)
    if (packed > bytes.length) throw new Error('the workbook is damaged: its parts overlap')
    return new ZipPackage(entries)
  }

  has(part: string): boolean {
    return this.#file(part) !== undefined
  }

  async text(part: string): Promise<string | undefined> {
    const entry = this.#file(part)
    if (!entry) return undefined
    const chunks: Uint8Array[] = []
    const sink = new WritableStream<Uint8Array>({
      write: (chunk) => {
        this.#left -= chunk.byteLength
        if (this.#left < 0) throw new Error('the workbook unpacks to more than can be read')
        chunks.push(chunk)
      },
    })
    await entry.getData(sink)
    // Keep the byte order mark: unchanged text must come out exactly as it was.
    return new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }).decode(Buffer.concat(chunks))
  }

  /** A copy of the package with new text for some parts. All others are copied as they are, in the same order. */
  async withTexts(changed: ReadonlyMap<string, string>): Promise<Uint8Array> {
    const writer = new ZipWriter(new Uint8ArrayWriter(), { useWebWorkers: false })
    for (const [name, entry] of this.#entries) {
      const text = changed.get(name)
      if (entry.directory) await writer.add(name, undefined, { entry, directory: true })
      else if (text !== undefined) await writer.add(name, new TextReader(text), { entry })
      else {
        const packed = await entry.getData(new Uint8ArrayWriter(), { passThrough: true })
        await writer.add(name, new Uint8ArrayReader(packed), { entry, passThrough: true })
      }
    }
    return writer.close()
  }

  #file(part: string): FileEntry | undefined {
    const entry = this.#entries.get(part)
    return entry && !entry.directory ? entry : undefined
  }
}

/** The part that lists the relationships of a part, or of the package itself for an empty name. */
export const relsOf = (part: string): string => path.posix.join(path.posix.dirname(part), '_rels', `${path.posix.basename(part)}.rels`)

/** The part that a relationship leads to. */
export const resolvePart = (source: string, target: string): string => path.posix.resolve('/', path.posix.dirname(source), target).slice(1)

/** The part that lists the sheets. */
export async function workbookPart(zip: ZipPackage): Promise<string> {
  for (const [, , attributes = ''] of ((await zip.text(relsOf(''))) ?? '').matchAll(startTags('Relationship', 'g'))) {
    const target = attribute(attributes, 'Target')
    if (target && attribute(attributes, 'Type')?.endsWith('/officeDocument')) return resolvePart('', target)
  }
  return 'xl/workbook.xml'
}
