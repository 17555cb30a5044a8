/*
 * Checks the reader of git's list against lists that the installed git writes itself. Files are
 * added to a new repository, one is changed and one comes later, and the check must deny just
 * those two. A second test puts a pipe where the list belongs.
 */
import { execFileSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, realpathSync, rmSync, statSync, writeFileSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { createGitCheck } from './git-index.ts'

const seenAt = (file: string) => {
  const { mtimeMs: writtenAt, size } = statSync(file)
  return { size, writtenAt }
}

test.each([2, 3, 4])('tells what git can give back from the person’s own changes, in lists of version %i', (version) => {
  const folder = realpathSync(mkdtempSync(path.join(os.tmpdir(), 'git-')))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const write = (name: string, text: string) => {
    mkdirSync(path.dirname(path.join(folder, name)), { recursive: true })
    writeFileSync(path.join(folder, name), text)
  }
  const git = (...args: string[]) => execFileSync('git', ['-C', folder, '-c', `index.version=${version}`, ...args])
  // The first two names share a beginning: version 4 stores the second as 4 dropped bytes plus
  // `s.txt`.
  const names = ['notes/plan.txt', 'notes/plans.txt', 'notes/ä long name that goes on and on.txt', 'read.me', 'a/b/c/d.txt']
  for (const name of names) write(name, name)
  git('init', '-q')
  git('add', '.')
  write('later.txt', 'later')
  // Such an entry has two more bytes of flags, which the reader must skip to reach the name.
  if (version === 3) git('add', '-N', 'later.txt')
  // This text has 18 bytes and the added one had 14, so the size differs even if the times don't.
  write('notes/plan.txt', 'The person’s own')
  const isInGit = createGitCheck()
  const own = [...names, 'later.txt'].filter((name) => !isInGit(path.join(folder, name), seenAt(path.join(folder, name))))
  expect(own).toEqual(['notes/plan.txt', 'later.txt'])
})

test.skipIf(process.platform === 'win32')('a pipe in place of git’s list holds up nothing', () => {
  const folder = realpathSync(mkdtempSync(path.join(os.tmpdir(), 'git-')))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  writeFileSync(path.join(folder, 'a.txt'), 'a')
  mkdirSync(path.join(folder, '.git'))
  // A pipe passes `existsSync`, so only the check for a regular file prevents waiting for a
  // writer.
  execFileSync('mkfifo', [path.join(folder, '.git/index')])
  expect(createGitCheck()(path.join(folder, 'a.txt'), seenAt(path.join(folder, 'a.txt')))).toBe(false)
})
