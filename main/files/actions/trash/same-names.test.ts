/*
 * Moves a thousand files named `Thumbs.db` to one test trash and checks both the time and that
 * each is found again. `trashIn` points `XDG_DATA_HOME` into the test's folder, and `trashThing`
 * gets the same environment.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { fewAtOnce } from '@tesselwick/shared/few-at-once.ts'
import { expect, test } from 'vitest'
import { atPersonsPlace } from '../../../permissions/places/persons-place.ts'
import { temporaryFolder } from '../file-actions.fixture.ts'
import { trashIn } from './system-trash.fixture.ts'
import { trashThing } from './trash-thing.ts'

test.runIf(process.platform === 'linux')(
  'a thousand files of the same name are in the trash soon, and each is found there',
  async () => {
    const folder = temporaryFolder()
    const files = Array.from({ length: 1000 }, (_, at) => path.join(folder, String(at), 'Thumbs.db'))
    for (const file of files) {
      mkdirSync(path.dirname(file))
      // Each file contains its own path, so no two have the same content.
      writeFileSync(file, file)
    }
    const moveToTrash = trashIn(folder)
    const services = { environment: process.env, home: folder, moveToTrash, platform: process.platform, userId: process.getuid?.() ?? null }
    const startedAt = performance.now()
    const trashed = await fewAtOnce(files, 8, (file) => atPersonsPlace(file, (place) => trashThing(place, services)))
    expect(performance.now() - startedAt).toBeLessThan(15_000)
    // A null, or one place reported for two files, would make the set smaller than 1000.
    expect(new Set(trashed.map((each) => each.trashed)).difference(new Set([null])).size).toBe(files.length)
  },
  60_000,
)
