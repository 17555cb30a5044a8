import { mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import sharp from 'sharp'
import { measure } from '../../../tests/bench/measure.ts'
import { createDisk } from '../disk/disk.ts'
import { createPictures } from './pictures.ts'
import { createFileThumbnails } from './thumbnails.ts'

// The thumbnails of 200 phone photos, compared with using only the library, without storage or protection.

const folder = mkdtempSync(path.join(tmpdir(), 'photos-'))
const noise = { type: 'gaussian', mean: 128, sigma: 12 } as const
const photo = await sharp({ create: { width: 4032, height: 3024, channels: 3, background: 'grey', noise } })
  .blur(2)
  .jpeg()
  .toBuffer()
const photos = Array.from({ length: 200 }, (_, number) => path.join(folder, `photo ${number}.jpg`))
for (const file of photos) writeFileSync(file, photo)
const [disk, pictures] = [createDisk(), createPictures()]
/** As many as a window loads at the same time. */
const AT_ONCE = 6

async function all(files: string[], draw: (file: string) => Promise<unknown>) {
  const waiting = files.values()
  const lane = async () => {
    for (const file of waiting) await draw(file)
  }
  await Promise.all(Array.from({ length: AT_ONCE }, lane))
}

try {
  let kept = ''
  const started = () =>
    createFileThumbnails({
      disk,
      pictures,
      dir: () => kept,
      drawing: () => undefined,
      viewRule: () => ({ refused: [], viewable: [], work: [] }),
      systemPicture: async () => undefined,
      platform: process.platform,
      home: folder,
    })
  await measure({
    name: 'thumbnails of 200 photos',
    ours() {
      kept = mkdtempSync(path.join(folder, 'kept-'))
      const { fileThumbnail } = started()
      return all(photos, (file) => fileThumbnail(file, 512))
    },
    floor: () => all(photos, (file) => sharp(file).resize(512, 512, { fit: 'inside' }).jpeg().toBuffer()),
    runs: 3,
    atMost: 2,
  })
  await measure({
    name: 'the same after a restart',
    ours() {
      const { fileThumbnail } = started()
      return all(photos, (file) => fileThumbnail(file, 512))
    },
    floor: () => all(readdirSync(kept), (name) => readFile(path.join(kept, name))),
    runs: 3,
  })
} finally {
  disk.end()
  pictures.end()
  rmSync(folder, { recursive: true })
}
