/*
 * Draws random shell commands from a numeric seed, runs them in three turns and takes the turns
 * back newest first. The whole folder is recorded before the first turn and after each one, so
 * undoing a turn has to give the record from just before it. One seeded generator decides both
 * commands and number of calls, so a failing seed can be run again with the same sequence.
 */
import { execFileSync } from 'node:child_process'
import { lstatSync, mkdirSync, readdirSync, readFileSync, readlinkSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { openPrograms, type Programs, type Reply } from './programs.fixture.ts'

// Real commands in the real sandbox, undone by the app's own Undo: what the one notes is what the other understands.

let programs: Programs
beforeEach(async () => {
  programs = await openPrograms()
})
afterEach(() => programs.close())

/** To try other sequences: `UNDO_SEED=7`, or `UNDO_SEED=1-100`. */
const [FIRST, LAST = FIRST] = (process.env.UNDO_SEED ?? '1-3').split('-').map(Number)
const SEEDS = Array.from({ length: LAST - FIRST + 1 }, (_, index) => FIRST + index)

function commandsFrom(random: (below: number) => number) {
  // Counts on through all turns of a seed, so a free name is never given twice and `mv` to it
  // can't land in something made earlier.
  let fresh = 0
  const pick = <Each>(list: readonly Each[]): Each => list[random(list.length)]
  const folder = () => pick(['a', 'b', 'a/deep'])
  const file = () => `${folder()}/${pick(['1.txt', '2.txt'])}`
  const free = () => `${pick(['.', 'b'])}/new${fresh++}`
  const git = (command: string) => `git -C repository ${command}`
  const ways = [
    () => `sed -i s/o/0/ ${file()}`,
    () => `sed s/e/3/ ${file()} > t && mv t ${file()}`,
    () => `echo more >> ${file()}`,
    () => `echo less > ${file()}`,
    () => `rm ${file()}`,
    () => `rm -r ${folder()}`,
    () => `mkdir -p ${folder()}`,
    () => `mv ${file()} ${pick([file, free])()}`,
    () => `cp ${file()} ${pick([file, free])()}`,
    () => `mv ${folder()} ${free()}`,
    () => `ln ${file()} ${free()}`,
    () => `ln -s 1.txt ${free()}`,
    () => `chmod 600 ${file()}`,
    () => `tar xf all.tar ${folder()}`,
    () => `python3 -c "f = open('${file()}', 'r+'); f.write('P')"`,
    () => `python3 -c "import os; at = '${file()}'; os.remove(at); open(at, 'w').write('anew')"`,
    () => `${git('checkout -q -- .')}; sed -i s/o/0/ repository/1.txt`,
    () => `echo x > repository/1.txt; ${git('stash -q')}`,
    () => git('stash pop -q'),
    () => `${git('stash -q')}; ${git('stash pop -q')}`,
    () => `echo x > repository/3.txt; ${git('add .')}; ${git('commit -qm more')}`,
    () => git('reset -q --hard'),
    () => `touch repository/left; ${git('clean -fdq')}`,
  ]
  // Names are drawn without looking at the folder, so a command may well fail, such as `rm` on a
  // file already moved. The semicolons let the next one run anyway, and `true` ends the call with
  // success.
  return () => `${Array.from({ length: 1 + random(3) }, () => `(${pick(ways)()})`).join('; ')}; true`
}

/** Everything by its name, with its kind, text, permissions and further names. Git's objects only ever get more. */
function lookAt(folder: string): Record<string, string> {
  const names = readdirSync(folder, { recursive: true, encoding: 'utf8' })
    .filter((name) => !name.includes('.git/objects'))
    .toSorted()
  // Keeps the first name, in sorted order, of each inode. If `a/1.txt` and `new0` are one file,
  // both entries name `a/1.txt`, so a hard link that came back as a separate copy would show,
  // while a new inode number alone doesn't.
  const first = new Map<number, string>()
  return Object.fromEntries(
    names.map((name) => {
      const at = path.join(folder, name)
      const { ino, mode } = lstatSync(at)
      const isFile = (mode & 0o170000) === 0o100000
      const holds = isFile ? readFileSync(at, 'latin1') : (mode & 0o170000) === 0o120000 ? `-> ${readlinkSync(at)}` : 'folder'
      return [name, `${(mode & 0o7777).toString(8)} ${isFile ? `${first.getOrInsert(ino, name)}: ` : ''}${holds}`]
    }),
  )
}

/** What isn't the same, as it was and as it is. */
const difference = (was: Record<string, string>, is: Record<string, string>) =>
  Object.fromEntries(Object.keys({ ...was, ...is }).flatMap((name) => (was[name] === is[name] ? [] : [[name, [was[name], is[name]]]])))

test.each(SEEDS)('what random commands did in several calls and replies is undone exactly (%i)', { timeout: 120_000 }, async (seed) => {
  let state = seed * 7919
  const random = (below: number) => {
    // The state stays below 2147483648, so the result stays below `below`. Seed 1 starts from 7919
    // and first gives 626273788, about 0.29 of the range, so `random(3)` is 0 and the first turn
    // has one call.
    state = (state * 1103515245 + 12345) % 2147483648
    return Math.floor((state / 2147483648) * below)
  }
  for (const folder of ['a', 'b', 'a/deep', 'repository']) {
    mkdirSync(programs.at(folder), { recursive: true })
    for (const name of ['1.txt', '2.txt']) writeFileSync(programs.at(`${folder}/${name}`), `Hello, one and all: ${folder} ${name}\n`)
  }
  execFileSync('tar', ['cf', 'all.tar', 'a', 'b'], { cwd: programs.folder })
  const git = (...args: string[]) => execFileSync('git', ['-C', programs.at('repository'), ...args], { encoding: 'utf8' })
  git('init', '-q')
  git('config', 'user.name', 'Ann')
  git('config', 'user.email', 'ann@example.org')
  git('add', '.')
  git('commit', '-qm', '1')
  // Text that no commit holds: `reset --hard` or `checkout -- .` wipes it, and git alone couldn't
  // bring it back.
  writeFileSync(programs.at('repository/2.txt'), 'Not committed yet\n')
  const next = commandsFrom(random)
  const states = [lookAt(programs.folder)]
  const replies: Reply[] = []
  const did: string[][] = []
  for (let count = 0; count < 3; count++) {
    const calls = Array.from({ length: 1 + random(3) }, next)
    did.push(calls)
    replies.push(await programs.turn(...calls))
    states.push(lookAt(programs.folder))
  }
  // `states[index]` is how the folder stood before that turn. Going backwards matters, since a
  // later turn built on what an earlier one left.
  for (const [index, { undo }] of Array.from(replies.entries()).toReversed()) {
    const told = await undo().then(
      ({ refused }) => refused,
      (error: unknown) => String(error),
    )
    const changed = difference(states[index], lookAt(programs.folder))
    expect([told, changed], `undoing ${index} of ${JSON.stringify(did, null, 1)}`).toEqual([[], {}])
  }
  // `lookAt` skips git's objects, so git itself checks them. Undone commits may stay behind as
  // dangling objects.
  expect(git('fsck', '--full', '--no-dangling')).toBe('')
})
