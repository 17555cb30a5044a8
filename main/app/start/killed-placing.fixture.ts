/*
 * Provides albums of files on shelves, and a process that keeps changing them at random through
 * the app's file actions. Whoever imports it can fill the shelves and open the same folder again
 * with `openAlbums`, which finds the leftovers recorded in the machine state there. Started as a
 * program, it sends 'ready' and then loops without end.
 */
import { mkdirSync, readdirSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { createActionsIn } from '../../files/actions/actions-in.fixture.ts'
import { randomFrom } from '../../files/actions/random-actions.fixture.ts'
import { createLeftovers } from '../../files/finder-placing/leftovers.ts'
import { openMachineState } from './machine-state.ts'
import { placingLeftovers } from './placing-leftovers.ts'

// Moves folders back and forth until the process is killed.

export const ALBUM = { files: 6, folders: 2 }
/**
 * The last character of each name goes into its albums' names, so it must differ between shelves:
 * 'shelf 2' holds 'album 2 one'.
 */
const SHELVES = ['shelf 1', 'shelf 2', 'shelf 3']

/** The app's file actions, with the record of leftovers that an installation keeps. */
export function openAlbums(folder: string) {
  const state = openMachineState(path.join(folder, 'user-data'))
  return createActionsIn(folder, { leftovers: createLeftovers(placingLeftovers(() => state)) })
}

/** Each file begins with its own size. */
export function fillShelves(folder: string): void {
  for (const shelf of SHELVES) {
    for (const album of ['one', 'two']) {
      const at = path.join(folder, 'shelves', shelf, `album ${shelf.at(-1)} ${album}`)
      mkdirSync(path.join(at, 'more'), { recursive: true })
      for (let file = 0; file < ALBUM.files; file++) {
        const size = 300_000 + file * 10_000
        // Files 0, 2 and 4 go directly into the album, the others into 'more'. File 5 begins with
        // 350000 and is padded to that length, so a file that was cut short gives itself away.
        writeFileSync(path.join(at, file % 2 ? 'more' : '', `${file}.jpg`), `${size} ${shelf} ${album} ${file} `.padEnd(size, 'x'))
      }
    }
  }
}

async function work(folder: string, seed: number) {
  const { actions, undo } = openAlbums(folder)
  const random = randomFrom(seed)
  const shelves = SHELVES.map((shelf) => path.join(folder, 'shelves', shelf))
  // Read anew in each round, because every action can add, rename or remove albums.
  const albums = () => shelves.flatMap((shelf) => readdirSync(shelf).map((name) => path.join(shelf, name)))
  process.send?.('ready')
  for (;;) {
    const all = albums()
    const [at, to] = [random.of(all), random.of(shelves)]
    const paths = [at, random.of(all), random.of(all)]
    const answers = Object.fromEntries(paths.map((one) => [one, random.of(['keep-both', 'replace'] as const)]))
    const acts = [
      () => actions.rename({ path: at, name: `album ${random.below(1000)}` }),
      () => actions.duplicate({ path: at }),
      () => actions.placeInto({ op: 'copy', folder: to, paths, answers }),
      () => actions.placeInto({ op: 'move', folder: to, paths, answers }),
      () => (all.length > 20 ? actions.trash({ path: at }) : undo()),
      () => undo(),
    ]
    // Waiting for each action means that a kill interrupts at most one.
    await random
      .of(acts)()
      .catch(() => {}) // The step was refused, or there was nothing to undo.
  }
}

// Importing this module for its helpers must not start the endless loop.
if (process.argv[1] === import.meta.filename) void work(process.argv[2], Number(process.argv[3]))
