/*
 * Runs an agent's git commands in a repository that a person also uses, then undoes the turn and
 * compares files or staging with what they should be. One test mixes the person's `git status` and
 * staging with the turns, the other lets the agent stash, switch branch, commit and repack. Each
 * test works in a folder opened before it and closed after it.
 */
import { execFileSync } from 'node:child_process'
import { lstatSync, readdirSync, readFileSync, utimesSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { openPrograms, type Programs } from './undo/programs.fixture.ts'

let programs: Programs
beforeEach(async () => {
  programs = await openPrograms()
})
afterEach(() => programs.close())

const git = (...args: string[]) =>
  execFileSync('git', ['-C', programs.folder, '-c', 'user.name=Ann', '-c', 'user.email=ann@example.org', ...args], { encoding: 'utf8' })
const files = () =>
  Object.fromEntries(
    readdirSync(programs.folder, { recursive: true, withFileTypes: true })
      .filter((entry) => entry.isFile())
      .map(({ name, parentPath }) => path.join(parentPath, name))
      .map((file) => [path.relative(programs.folder, file), `${readFileSync(file, 'latin1')} ${lstatSync(file).mode}`]),
  )
const COMMANDS = [
  'git stash -q',
  'git checkout -q side',
  'echo agent > c.txt',
  'git add c.txt',
  'git -c user.name=a -c user.email=a@example.org commit -qm agent',
  // Removes the folders of objects, in which git had made and renamed files.
  'git gc -q --prune=now',
]

test('a status that the person asks for doesn’t hold up Undo, but what they stage stays', async () => {
  for (const name of ['a.txt', 'b.txt']) writeFileSync(programs.at(name), `${name}\n`)
  git('init', '-q')
  git('add', '.')
  git('commit', '-qm', 'one')
  writeFileSync(programs.at('b.txt'), 'not committed\n')
  /** As an editor does: git then notes anew when it has looked at each file. */
  const status = () => {
    const [index, now] = [readFileSync(programs.at('.git/index')), Date.now() / 1000]
    // Moves the file's time to somewhere in the last 100 seconds without touching its text, so git
    // finds its noted time outdated and rewrites the index. The comparison below proves that it
    // did, as the test would otherwise show nothing.
    utimesSync(programs.at('a.txt'), now, now - 100 * Math.random())
    git('status')
    expect(readFileSync(programs.at('.git/index'))).not.toEqual(index)
  }
  const staged = () => git('diff', '--cached', '--name-only')
  const first = await programs.turn('echo agent > c.txt; git add c.txt', status, 'echo agent > d.txt; git add d.txt', status)
  status()
  expect([staged(), (await first.undo()).refused, staged()]).toEqual(['c.txt\nd.txt\n', [], ''])
  const second = await programs.turn('echo agent > c.txt; git add c.txt')
  // Now the index holds something of the person's too, so the undo leaves it as it is, and `c.txt`
  // stays staged along with `b.txt`.
  git('add', 'b.txt')
  await second.undo()
  expect(staged()).toBe('b.txt\nc.txt\n')
})

test('what an agent’s git did in the person’s repository is undone whole, also after it has cleared up there', async () => {
  writeFileSync(programs.at('a.txt'), 'one\n')
  writeFileSync(programs.at('b.txt'), 'two\n')
  git('init', '-q', '-b', 'main')
  git('add', '.')
  git('commit', '-qm', 'one')
  writeFileSync(programs.at('a.txt'), 'one more\n')
  git('commit', '-qam', 'two')
  // `side` points to the first commit, so checking it out turns `a.txt` from `one more` back into
  // `one`.
  git('branch', 'side', 'HEAD~1')
  writeFileSync(programs.at('b.txt'), 'not committed\n')
  const before = files()
  const reply = await programs.turn(COMMANDS.join(' && '))
  expect(files()).not.toEqual(before)
  expect((await reply.undo()).refused).toEqual([])
  // Object files are left out here because more of them may remain than before. The later checks
  // ask only that the old names are back and that git finds its objects intact.
  const [now, was] = [files(), before].map((each) => Object.entries(each).filter(([name]) => !name.startsWith('.git/objects')))
  expect(Object.fromEntries(now)).toEqual(Object.fromEntries(was))
  expect(Object.keys(files())).toEqual(expect.arrayContaining(Object.keys(before)))
  expect(git('fsck', '--full', '--no-dangling')).toBe('')
})
