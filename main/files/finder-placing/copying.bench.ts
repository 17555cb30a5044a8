/*
 * Times the app's copying of one large file against `cp`, inside a temporary folder of its own.
 * Each side deletes its copy at the end of a run, so the next run starts with a free name.
 */
import { spawnSync } from 'node:child_process'
import { randomBytes } from 'node:crypto'
import { appendFileSync, mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { measure } from '../../../tests/bench/measure.ts'
import { createActionsIn } from '../actions/actions-in.fixture.ts'

// Copying a folder of a gigabyte in Files, compared with `cp`.

const folder = mkdtempSync(path.join(tmpdir(), 'copying-'))
const at = (name: string) => path.join(folder, name)
const film = at('from/film.mkv')
for (const name of ['from', 'to', 'other']) mkdirSync(at(name))
const piece = randomBytes(64 * 1024 * 1024)
// 16 pieces of 64 MiB make 1 GiB, while only one piece is held in memory.
for (let count = 0; count < 16; count++) appendFileSync(film, piece)
const { actions, services } = createActionsIn(at('person'))

try {
  await measure({
    name: 'copying a gigabyte',
    ours: async () => {
      const { placed } = await actions.placeInto({ op: 'copy', folder: at('to'), paths: [film] })
      // Without this, a run that placed nothing would count as a very fast copy.
      if (placed.length !== 1) throw new Error('Nothing was copied')
      rmSync(at('to/film.mkv'))
    },
    floor: () => {
      spawnSync('cp', ['--preserve', film, at('other')])
      rmSync(at('other/film.mkv'))
    },
    runs: 5,
    atMost: 3,
  })
} finally {
  services.disk.end()
  rmSync(folder, { recursive: true, force: true })
}
