/*
 * Fills a temporary home with small files and hands `measure` two pairs of functions, the app's
 * way as `ours` and bare Node calls as `floor`. The listing is measured first, and the feed and
 * the plain watcher start only after it, so neither runs meanwhile. The second pair shares a
 * counter, so that each write has new content. The `finally` block clears up even if a measurement
 * throws.
 */
import { mkdirSync, mkdtempSync, readdirSync, rmSync, statSync, watch, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { measure } from '../../../tests/bench/measure.ts'
import { createDisk } from '../disk/disk.ts'
import { followComputerFolder } from './follow-folder.ts'
import { readComputerFolder } from './read-folder.ts'
import { folderServices } from './services.ts'

// A folder of 50,000 files: reading it compared with the system's own calls, and noticing one changed file compared with a plain watcher.

const home = mkdtempSync(path.join(tmpdir(), 'folders-'))
const folder = path.join(home, 'Pictures')
mkdirSync(folder)
for (let number = 0; number < 50_000; number++) writeFileSync(path.join(folder, `picture ${number}.jpg`), '')
const disk = createDisk()
const viewRule = () => ({ refused: [path.join(home, 'app-data')], viewable: [], work: [] })
const services = folderServices({ disk, viewRule, home, accessOf: async () => undefined })
const ask = { path: folder, chatId: '_window' }
const file = path.join(folder, 'picture 77.jpg')
const closing = new AbortController()
let version = 0

try {
  await measure({
    name: 'listing 50,000 files',
    ours: () => readComputerFolder(ask, services).then(() => undefined),
    floor: () => void readdirSync(folder).map((name) => statSync(path.join(folder, name))),
    atMost: 5,
  })
  const events = followComputerFolder(ask, services, closing.signal)
  // A generator does nothing until it is first asked, so this call is what starts the watch.
  await events.next()
  const other = path.join(home, 'Music')
  mkdirSync(other)
  const watched = watch(other)
  await measure({
    name: 'hearing of one changed file among 50,000',
    ours: async () => {
      // The feed pauses after each change that it reports.
      const next = events.next()
      // `next` is asked before this wait, since the generator stands still at its yield until
      // then. Its pause takes at least 400 ms, and with a shorter wait the rest of it would count
      // as hearing time.
      await sleep(500)
      const began = performance.now()
      writeFileSync(file, String(version++))
      await next
      return performance.now() - began
    },
    floor: async () => {
      const heard = new Promise((resolve) => watched.once('change', resolve))
      const began = performance.now()
      writeFileSync(path.join(other, 'song'), String(version++))
      await heard
      // The app also waits this long, for changes that happen together.
      await sleep(40)
      return performance.now() - began
    },
    atMost: 4,
  })
  watched.close()
} finally {
  // The watch and the disk end before their folder is deleted.
  closing.abort()
  disk.end()
  rmSync(home, { recursive: true, force: true })
}
