/*
 * Builds a random file tree and carries out random file actions on it, repeatably from a seed.
 * `growTree` fills the roots once; each call of `actAtRandom` then lists what exists at that
 * moment, draws its targets and runs one action on them. The draws come from a `Random` that the
 * caller passes in. Its state moves on with each draw, so adding, dropping or reordering a draw
 * changes everything that follows for the same seed.
 */
import { chmodSync, lstatSync, lutimesSync, mkdirSync, readdirSync, symlinkSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import type { createActionsIn } from './actions-in.fixture.ts'

/** Returns the same numbers for the same seed. */
export function randomFrom(seed: number) {
  let state = seed
  const next = () => {
    state = (state + 0x6d2b79f5) | 0
    let mixed = Math.imul(state ^ (state >>> 15), 1 | state)
    mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32
  }
  // Gives whole numbers from 0 to `count - 1`, as `next` stays below 1: a draw of 0.5 with
  // `below(3)` gives 1. For an empty list, `of` returns undefined.
  const below = (count: number) => Math.floor(next() * count)
  return { below, of: <Value>(values: readonly Value[]) => values[below(values.length)] }
}
const isRoot = process.getuid?.() === 0
type Random = ReturnType<typeof randomFrom>

const ODD_NAMES = Array.from(' \n\\%#?*\'"$é', (letter) => `a${letter}b`).concat(
  '-rf|.hidden|...|👩‍👩‍👧|a.tar.gz|con| end |plan (copy).md|~'.split('|'),
  'Ångström'.normalize('NFD'),
  'é'.repeat(120),
)

/** Fills folders with files, links, empty folders and odd names. Some of them can't be read. */
export function growTree(roots: readonly string[], entries: number, random: Random): void {
  const folders = [...roots]
  const shut: string[] = []
  for (let count = 0; count < entries; count++) {
    const folder = random.of(folders)
    const at = path.join(
      folder,
      random.below(3) ? `${random.of(['note', 'Plan', 'photo'])} ${count}${random.of(['.txt', '.md', ''])}` : random.of(ODD_NAMES),
    )
    // `lstat` also sees links that lead nowhere, so a taken name is skipped rather than written
    // through. Odd names repeat, so the tree can end up with fewer things than `entries`.
    if (lstatSync(at, { throwIfNoEntry: false })) continue
    const kind = random.below(10)
    if (kind < 3) {
      mkdirSync(at)
      // Later entries can land in this folder, which is how the tree gets deeper.
      folders.push(at)
    } else if (kind < 5) symlinkSync(random.of([random.of(folders), '../nowhere', 'note 1.txt', '/']), at)
    else writeFileSync(at, Buffer.alloc(random.below(3000), `${count} `), { mode: random.of([0o644, 0o600, 0o755, 0o444]) })
    // Modes are changed only after the loop, because a folder without write permission would
    // refuse the entries still to come.
    if (kind !== 3 && random.below(20) === 0) shut.push(at)
    lutimesSync(at, 1e9 + random.below(1e8), 1e9 + random.below(1e8) + 0.5)
  }
  // `chmodSync` follows links, so without the check it would change the target, or fail for
  // `../nowhere`. Root can list a folder of mode 0; for anyone else `pathsIn` would throw there,
  // so they get 0o500.
  for (const at of shut) if (!lstatSync(at).isSymbolicLink()) chmodSync(at, isRoot ? random.of([0, 0o500]) : 0o500)
}

/** Every path below some folders. */
function pathsIn(roots: readonly string[]): { all: string[]; folders: string[] } {
  const found = { all: [] as string[], folders: [...roots] }
  // The loop also reaches the folders that are pushed while it runs. Links don't count as
  // directories here, so a link to `/` is listed but never entered.
  for (const folder of found.folders)
    for (const entry of readdirSync(folder, { withFileTypes: true })) {
      found.all.push(path.join(folder, entry.name))
      if (entry.isDirectory()) found.folders.push(path.join(folder, entry.name))
    }
  return found
}

/** Does something that a person could do, and returns a description. A refusal counts as done. */
export async function actAtRandom(
  roots: readonly string[],
  { actions }: ReturnType<typeof createActionsIn>,
  random: Random,
): Promise<string> {
  const { all, folders } = pathsIn(roots)
  if (!all.length) return 'nothing'
  const [at, folder] = [random.of(all), random.of(folders)]
  const paths = Array.from({ length: 1 + random.below(5) }, () => random.of(all))
  // `paths` may hold the same path twice; the later answer then replaces the earlier one.
  const answers = Object.fromEntries(paths.map((one) => [one, random.of(['keep-both', 'replace', 'skip'] as const)]))
  const acts = {
    rename: () => actions.rename({ path: at, name: random.below(2) ? `new ${random.below(1e6)}` : random.of(ODD_NAMES) }),
    duplicate: () => actions.duplicate({ path: at }),
    newFolder: () => actions.newFolder({ folder }),
    trash: () => actions.trash({ path: at }),
    copy: () => actions.placeInto({ op: 'copy', folder, paths, answers }),
    move: () => actions.placeInto({ op: 'move', folder, paths, answers }),
  }
  const name = random.of(Object.keys(acts) as (keyof typeof acts)[])
  try {
    const done = await acts[name]()
    return 'failure' in done && typeof done.failure === 'string' ? `${name}: ${done.failure}` : name
  } catch (error) {
    // Only refusals meant for the person become part of the description. Any other error is thrown
    // on and fails the test.
    if (!(error instanceof Error) || error.name !== 'FileActionError') throw error
    return `${name}: ${error.message}`
  }
}
