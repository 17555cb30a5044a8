/*
 * Times writeText on a large text against a plain write and rename, which is the floor that it is
 * compared with. Each save needs the version that the save before it returned, so the runs form a
 * chain.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { rename, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { measure } from '../../../tests/bench/measure.ts'
import { createDisk } from '../disk/disk.ts'
import { readText, writeText } from './text-files.ts'

// Saving a text of 5 MB like an editor does, compared with writing a new file and renaming it.

const folder = mkdtempSync(path.join(tmpdir(), 'saving-'))
const at = path.join(folder, 'book.txt')
/**
 * The line has 31 characters but 37 bytes in UTF-8, which makes 5.55 MB.
 */
const text = 'Ein Satz mit “Grüßen” an alle.\n'.repeat(150_000)
const services = { disk: createDisk(), platform: process.platform, viewRule: () => ({ refused: [], viewable: [], work: [] }) }
writeFileSync(at, text)
let { version } = await readText(at, services)
let number = 0

try {
  await measure({
    name: 'saving a text of 5 MB',
    ours: async () => {
      // The counter makes each text differ from the last. A refused save throws, as it would
      // otherwise be timed like a real one.
      const answer = await writeText({ path: at, content: `${number++}\n${text}`, baseVersion: version }, services)
      if (!answer.ok) throw new Error('The save was refused')
      version = answer.version
    },
    floor: async () => {
      await writeFile(`${at}.new`, `${number++}\n${text}`)
      await rename(`${at}.new`, path.join(folder, 'other.txt'))
    },
    runs: 21,
    atMost: 4,
  })
} finally {
  services.disk.end()
  rmSync(folder, { recursive: true, force: true })
}
