import path from 'node:path'
import { replaceOwnFile } from '@tesselwick/workspace/lib/files/replace-file.ts'
import { mkdir, readFile } from '../../base/files/own-data.ts'
import { pruneThumbnails } from './prune-thumbnails.ts'
import type { Picture } from './scaling/picture-jobs.ts'

export type KeptPicture = Pick<Picture, 'bytes' | 'format'>

/** The last bytes of each format. After a power loss they can be missing. */
const ENDS = { jpg: Buffer.from('ffd9', 'hex'), png: Buffer.from('ae426082', 'hex') }
const FORMATS = ['jpg', 'png'] as const
const PRUNE_EVERY = 200

/** Stores pictures on disk. Each has a key that changes with what it shows. An empty file `<key>.none` means that there is no picture. */
export function createPictureStore(dir: () => string) {
  let written = 0
  // Not flushed to disk: that would take longer than drawing the picture.
  const write = async (name: string, bytes: Uint8Array) => {
    await mkdir(dir(), { recursive: true, mode: 0o700 })
    await replaceOwnFile(path.join(dir(), name), bytes, { flush: false })
  }
  const read = (name: string) => readFile(path.join(dir(), name)).catch(() => undefined)

  return {
    /** Null if there is no picture for this key; undefined if nobody has tried yet. */
    async readKept(key: string): Promise<KeptPicture | null | undefined> {
      for (const format of FORMATS) {
        const bytes = await read(`${key}.${format}`)
        if (bytes?.subarray(-ENDS[format].length).equals(ENDS[format])) return { bytes, format }
      }
      return (await read(`${key}.none`)) && null
    },
    async keep(key: string, { bytes, format }: KeptPicture): Promise<void> {
      await write(`${key}.${format}`, bytes)
      if (written++ % PRUNE_EVERY === 0) void pruneThumbnails(dir())
    },
    keepNone: (key: string): Promise<void> => write(`${key}.none`, new Uint8Array()),
  }
}
