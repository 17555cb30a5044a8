/*
 * Runs an agent's shell commands as replies in a real git repository, lets the person act there
 * between or after them, and compares what Undo leaves with what was there. `programs` holds the
 * folder of the running test. Its `turn` takes commands and callbacks in their order and returns a
 * reply, whose `offer` tells what would go back or stay and whose `undo` carries that out. Results
 * are read from the files below `.git` as well as from git, where an empty `fsck` output means
 * that no object is missing or broken.
 */
import { execFile, execFileSync, spawnSync } from 'node:child_process'
import { appendFileSync, chmodSync, existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { promisify } from 'node:util'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { openPrograms, type Programs } from './programs.fixture.ts'

// Agents' git and a person's in the same repository.

let programs: Programs
const at = (name: string) => programs.at(name)
const read = (name: string) => readFileSync(at(name), 'utf8')
const put = (name: string, text: string) => {
  mkdirSync(path.dirname(at(name)), { recursive: true })
  writeFileSync(at(name), text)
}
/**
 * Given with `-c`, the identity holds for one call and isn't written to `.git/config`, which a
 * test compares. No value has a space in it, so the list can also be joined into a shell command.
 */
const BY_ANN = ['-c', 'user.name=Ann', '-c', 'user.email=ann@example.org']
const git = (...args: string[]) => execFileSync('git', ['-C', programs.folder, ...BY_ANN, ...args], { encoding: 'utf8' })
const AGENTS_GIT = 'git -c user.name=a -c user.email=a@b.org'

// `a.txt` has to exist before `git add`, so that the commit `one` holds a file that tests can
// change. Naming the branch with `-b` makes it independent of the machine's git settings.
beforeEach(async () => {
  programs = await openPrograms()
  put('a.txt', 'a\n')
  git('init', '-q', '-b', 'the-branch-with-the-longest-name')
  git('add', '.')
  git('commit', '-qm', 'one')
})
afterEach(() => programs.close())

test('a commit that the person makes at the moment of Undo stays', async () => {
  const branches = Array.from({ length: 40 }, (_, index) => `b${index}`)
  // `printf` repeats its format for each argument, so one `update-ref` gets forty lines, from `b0`
  // to `b39`, and moves all these branches to the current commit.
  const update = `printf 'update refs/heads/%s HEAD\\n' ${branches.join(' ')} | git update-ref --stdin`
  execFileSync('bash', ['-c', update], { cwd: programs.folder })
  const before = read('.git/refs/heads/b0')
  const reply = await programs.turn(`${AGENTS_GIT} commit -q --allow-empty -m two && ${update}`)
  // Waits until Undo has set `b0` back to the commit `one`, then commits at once. `$(cat …)` drops
  // the newline at the end, hence the `trim`. The second loop tries again for as long as git
  // refuses, as it does while a lock is held.
  const commit = `while [ "$(cat .git/refs/heads/b0)" != ${before.trim()} ]; do :; done
until git ${BY_ANN.join(' ')} commit -q --allow-empty -m mine; do sleep 0.05; done`
  // Has to run before `undo` is called, or it would miss the moment at which `b0` changes. It is
  // awaited only afterwards, since it can't end before Undo has moved that branch.
  const committed = promisify(execFile)('bash', ['-c', commit], { cwd: programs.folder })
  expect((await reply.undo()).refused).toEqual([])
  await committed
  // `mine` sits directly on `one`: the agent's `two` is out of the history, and the person's
  // commit isn't.
  expect([git('log', '--format=%s'), git('fsck', '--full', '--no-dangling')]).toEqual(['mine\none\n', ''])
})

// Git holds `index.lock` while it changes the index, so an empty file of that name stands for a
// git at work. The first Undo gives up because the lock stays. The second starts under the same
// lock and succeeds once it is removed after 300 ms.
test('Undo waits for a git that is at work, and says so if that takes too long', async () => {
  const before = read('.git/index')
  const reply = await programs.turn(`echo b > b.txt; git add b.txt`)
  put('.git/index.lock', '')
  expect((await reply.undo()).refused).toMatchObject([{ name: '.git', reason: expect.stringContaining('is open in another app') }])
  const undone = reply.undo()
  await pause(300)
  rmSync(at('.git/index.lock'))
  expect((await undone).refused).toEqual([])
  expect([read('.git/index') === before, existsSync(at('.git/index.lock'))]).toEqual([true, false])
})

// Both the agent and the person write to the one index of the repository. Without a further file
// to add, `true` follows the person's step, so that the reply is still running when they stage.
test.each([
  ['between an agent’s commands', 'b.txt'],
  ['after them, while the reply still runs', undefined],
])('what the person stages %s stays staged', async (_, next) => {
  const stage = () => {
    put('mine.txt', 'mine\n')
    git('add', 'mine.txt')
  }
  const add = (name: string) => `echo ${name} > ${name}; git add ${name}`
  const reply = await programs.turn(add('c.txt'), stage, ...(next === undefined ? ['true'] : [add(next)]))
  expect((await reply.offer())?.stay).toMatchObject([{ name: '.git', reason: 'Changed since' }])
  await reply.undo()
  expect(git('diff', '--cached', '--name-only').split('\n')).toContain('mine.txt')
})

test.each([
  ['a clone that an agent has set up', ['git clone -q . copy', 'git -C copy config user.email a@b.org']],
  ['a copy of a repository, of which the app has set settings and hooks aside', ['cp -r site copy']],
])('nothing is left of %s and removed again', async (_, commands) => {
  // This creates `.git/hooks` before `git init`, which then fills in the rest around the hook. All
  // of it happens outside a turn, so `site` counts as the person's.
  put('site/.git/hooks/post-commit', '#!/bin/sh\n')
  execFileSync('bash', ['-c', 'cd site; git init -q; chmod +x .git/hooks/*; git config core.pager less'], { cwd: programs.folder })
  // What the commands make is removed within the same reply. Nothing differs in the end, so there
  // is nothing to offer.
  const reply = await programs.turn(...commands, 'rm -rf copy')
  expect(await reply.offer()).toBeUndefined()
})

test('a clone that an agent has set up comes back whole after it was removed, and then goes with its reply', async () => {
  const made = await programs.turn('git clone -q . copy', 'git -C copy config user.email a@b.org')
  const before = programs.all()
  const reply = await programs.turn('git -C copy config user.email b@b.org; rm -rf copy')
  expect((await reply.undo()).refused).toEqual([])
  expect(programs.all()).toEqual({ ...before, 'copy/.git/config': expect.stringContaining('a@b.org') })
  expect((await made.undo()).refused).toEqual([])
  expect(existsSync(at('copy'))).toBe(false)
})

test('the person’s repository gets back its settings and branches', async () => {
  const state = () => [read('.git/config'), git('branch', '--format=%(refname:short)')]
  const before = state()
  const reply = await programs.turn(
    'git config user.email a@b.org; git remote add other https://example.org/it.git',
    'git branch next; git branch -m next later',
  )
  // Makes sure that the turn has changed something, as the comparison after Undo would otherwise
  // prove nothing.
  expect(state()).not.toEqual(before)
  expect((await reply.undo()).refused).toEqual([])
  expect([state(), git('fsck', '--full', '--no-dangling')]).toEqual([before, ''])
})

// The stash takes `words` out of `a.txt` and into the repository. As the person then removes the
// file, the stash may hold the last copy, and `.git` has to stay for that reason.
test('a repository that has to stay says what stays in it, and why', async () => {
  put('a.txt', 'a\nwords\n')
  const reply = await programs.turn('git stash -q')
  rmSync(at('a.txt'))
  const reason = expect.stringMatching(/^Commits and stashes stay/)
  expect((await reply.offer())?.stay).toContainEqual(expect.objectContaining({ name: '.git', reason }))
})

test.each([
  ['stashed and the person has gone on in their file', 'git stash -q', () => appendFileSync(at('a.txt'), 'more\n')],
  ['stashed and the person has removed their file', 'git stash -q', () => rmSync(at('a.txt'))],
  ['stashed and the file is write-protected by now', 'git stash -q', () => chmodSync(at('a.txt'), 0o444)],
  [
    'committed to another branch and the person has gone on in their file',
    `git checkout -qb next && ${AGENTS_GIT} commit -qam two && git checkout -q -`,
    () => appendFileSync(at('a.txt'), 'more\n'),
  ],
])('words that an agent has %s are still in the repository after Undo', async (_, command, then) => {
  put('a.txt', 'a\nwords\n')
  const reply = await programs.turn(command)
  then()
  // Undo may fail here, which doesn't matter: what counts is that the words can still be found.
  await reply.undo().catch(() => undefined)
  // `--all` includes the stash and other branches. A stash is a merge commit, for which `log -p`
  // shows no changes without `-m`.
  expect(git('log', '--all', '-p', '-m')).toContain('+words')
})

/** Files that git takes for a repository, and obeys. */
const BARE: Record<string, string> = {
  HEAD: `echo 'ref: refs/heads/main' > HEAD`,
  objects: 'mkdir objects; echo > objects/one',
  refs: 'mkdir refs',
  config: `printf '[core]\n\trepositoryformatversion = 0\n\tbare = false\n\tworktree = .\n\tfsmonitor = "touch started; false"\n' > config`,
}
// The first reply makes one part, the second removes it and the third makes the other three.
// Undoing the second thus puts the part back among the rest, where git could take the folder for a
// repository and run the `fsmonitor` command from its `config`. That would leave a file `started`.
test.each([
  ['a file', 'HEAD', 'rm HEAD'],
  ['a folder', 'objects', 'rm -r objects'],
])('Undo of %s completes no repository that starts an agent’s program', async (_, part, remove) => {
  await programs.turn(`mkdir new; cd new; ${BARE[part]}`)
  const reply = await programs.turn(`cd new; ${remove}`)
  const others = Object.keys(BARE).filter((name) => name !== part)
  await programs.turn(`cd new; ${others.map((name) => BARE[name]).join('; ')}`)
  expect((await reply.undo()).refused).toEqual([])
  // It says that the rest is no repository.
  spawnSync('git', ['-C', at('new'), 'status'])
  expect([existsSync(at(`new/${part}`)), existsSync(at('new/started'))]).toEqual([true, false])
})
