/*
 * Forks a child that works on albums in a temporary folder, kills it at a different moment in each
 * round, and then opens the same folder here to finish what the child left. The rounds share one
 * folder, so each starts from the state that the previous kill and cleanup produced. After each
 * round the leftovers must be empty, each remaining album whole, and no original content gone.
 */
import { fork } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { expect, onTestFinished, test } from 'vitest'
import { finishLeftovers } from '../../files/finder-placing/leftovers.ts'
import { measureTree } from '../../files/finder-placing/trees.ts'
import { ALBUM, fillShelves, openAlbums } from './killed-placing.fixture.ts'

/** To run more: `KILLS=100 vitest run main/app/start/placing-leftovers.test.ts`. */
const KILLS = Number(process.env.KILLS ?? 5)

test(
  'if the app is killed while it works on files, they stay complete, and the next start removes its leftovers',
  { timeout: KILLS * 20_000 },
  async () => {
    const folder = mkdtempSync(path.join(tmpdir(), 'killed-'))
    onTestFinished(() => rmSync(folder, { recursive: true, force: true }))
    fillShelves(folder)
    const originals = contentsOf(folder)
    let found = 0
    for (let kill = 0; kill < KILLS; kill++) {
      const child = fork(path.join(import.meta.dirname, 'killed-placing.fixture.ts'), [folder, String(kill)], { execArgv: [] })
      await once(child, 'message')
      // The delay starts at the child's first message and shifts per round: 200 ms, 237 ms, 274
      // ms, and after eleven rounds it wraps to 207 ms.
      await wait(200 + ((kill * 37) % 400))
      child.kill('SIGKILL')
      await once(child, 'exit')

      const { services } = openAlbums(folder)
      found += services.leftovers.all().length
      await finishLeftovers(services.leftovers, { trash: services.moveToTrash })
      expect(services.leftovers.all()).toEqual([])
      const shelves = path.join(folder, 'shelves')
      for (const shelf of readdirSync(shelves))
        for (const album of readdirSync(path.join(shelves, shelf))) {
          expect(album).toMatch(/^album/)
          expect(measureTree({ at: path.join(shelves, shelf, album) }), `${shelf}/${album} after kill ${kill}`).toMatchObject(ALBUM)
        }
      // Checks one direction only: extra copies are fine, but each original beginning must still
      // be found somewhere.
      expect(originals.difference(contentsOf(folder))).toEqual(new Set())
    }
    // With few kills, all of them may happen between two actions.
    expect(found).toBeGreaterThan(KILLS > 20 ? 0 : -1)
  },
)

/** Returns how the files begin. Each must be as long as it says. */
function contentsOf(folder: string): Set<string> {
  const starts = readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.name.endsWith('.jpg'))
    .map((entry) => readFileSync(path.join(entry.parentPath, entry.name), 'latin1'))
  // Latin-1 gives one character per byte, so a file that was cut short is shorter than the number
  // it begins with.
  for (const text of starts) expect(text.length).toBe(Number.parseInt(text, 10))
  return new Set(starts.map((text) => text.slice(0, 30)))
}
