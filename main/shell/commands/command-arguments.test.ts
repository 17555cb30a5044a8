import { mkdirSync, symlinkSync } from 'node:fs'
import path from 'node:path'
import { parse } from 'just-bash'
import { expect, test } from 'vitest'
import { createChatDisk } from '../file-system/chat-disk.fixture.ts'
import { humanSize } from './du/walk.ts'
import { parseDuArgs } from './du/parse-du-args.ts'
import { readGitLine } from './git/command-line.ts'
import { withoutStatPadding } from './git/git.ts'
import { forEachCommandName } from './path-programs/command-names.ts'
import { osascriptRefusal } from './path-programs/osascript.ts'
import { deniedFlag } from './rg/denied-flags.ts'
import { leftOutBelow, printedSpelling } from './rg/left-out.ts'
import { withFoldersPastClosedOnes } from './rg/past-closed-folders.ts'

const words = (line: string) => line.split(' ').filter(Boolean)

const gitLine = (line: string) => readGitLine(words(line), { cwd: '/code', isThere: (place) => place === '/code/there' })

test('git cannot be used to start any other program', () => {
  for (const line of [
    'clone --upload-pack=./x url',
    'clone --upload-pac=./x url',
    'fetch --u ./x',
    'push --receive-p=./x',
    'push --e=./x',
    'clone -u ./x url',
    'clone -qu./x url',
    '--exec-path=. status',
    'grep -Ovi x',
    '-c core.sshCommand=./x fetch',
    '-c http.proxy=http://x fetch',
    '-c hook.x.command=./x commit',
    '-ccredential.helper=./x fetch',
    '--config-env core.pager=X log',
    '--config-env=alias.x=X log',
    'clone --config core.fsmonitor=./x url',
    'clone --conf=core.fsmonitor=./x url',
    'clone --co core.fsmonitor=./x url',
    'clone -qc Filter.a.smudge=./x url',
  ])
    expect([line, gitLine(line).refusal]).toEqual([line, expect.stringMatching(/ is not allowed/)])
  for (const line of [
    'log --exclude=x --cached --color=always',
    '-c user.name=x commit -c HEAD',
    '-c core.pager=cat -c Color.UI=never log',
    'push -u origin main',
    'clone --depth 1 --config core.autocrlf=false url',
    'commit -m alias.x',
  ])
    expect([line, gitLine(line).refusal]).toEqual([line, undefined])
})

test('git’s words are judged by what git takes them for', () => {
  const lines = {
    reads: `;status;log -p;-C x branch;branch -a;branch --list x;tag -l v*;remote -v;remote show origin;config --get x;config -l;config x.y;stash list;worktree list;reflog;submodule status;notes show`,
    changes: 'branch new;tag -d x;commit;stash;worktree add x;reflog expire;submodule update;checkout -b x',
    settings: 'remote add a b;config x.y z;config --get x --unset;config set a.b c;branch -u origin/x;config --unset a.b',
    other: 'unknown;diff --output=x;apply x;helper status;difftool;filter-branch;clone x;config -f x a.b c;credential fill',
  }
  for (const [kind, all] of Object.entries(lines))
    for (const line of all.split(/;\s*/)) expect([line, gitLine(line).kind]).toEqual([line, kind])
  const pathsOf = (line: string) => gitLine(line).paths.map(({ hostPath, isSource }) => (isSource ? `from ${hostPath}` : hostPath))
  expect(pathsOf('clone --branch main -b x one copy')).toEqual(['from /code/one', '/code/copy'])
  expect(pathsOf('-C a -C b commit -m there there')).toEqual(['/code/a', '/code/a/b'])
  expect(pathsOf('commit -m there -- there')).toEqual(['/code/there'])
  expect(pathsOf('worktree add -b there new there')).toEqual(['/code/new'])
  expect(withoutStatPadding(' a.ts          |  12 ++--\n b.png | Bin 0 -> 9 bytes\n | x\n')).toBe(
    ' a.ts | 12 ++--\n b.png | Bin 0 -> 9 bytes\n | x\n',
  )
})

test('du supports the forms that agents write, and leaves others alone', () => {
  const read = (line: string) => parseDuArgs(words(line))
  expect(read('-sh .')).toMatchObject({ operands: ['.'], options: { human: true, maxDepth: 0 } })
  expect(read('-s -d 2 -- -x')).toMatchObject({ operands: ['-x'], options: { maxDepth: 0 } })
  expect(read('-ad1 --total --bytes')).toMatchObject({ options: { all: true, apparent: true, grandTotal: true, maxDepth: 1, unit: 1 } })
  expect(read('--max-depth=3 -m')).toMatchObject({ options: { maxDepth: 3, unit: 1024 * 1024 } })
  for (const line of ['--max-depth=x', '-d', '--time', '-q', '--all=1', '--constructor'])
    expect([line, read(line)]).toEqual([line, undefined])
  expect([0, 1023, 1024, 1025, 10_239, 10_240, 1_048_575, 1_048_576].map(humanSize)).toEqual([
    '0',
    '1023',
    '1.0K',
    '1.1K',
    '10K',
    '10K',
    '1.0M',
    '1.0M',
  ])
})

test('rg starts no other program, whatever its arguments', () => {
  expect(['--pre=cat', '--hostname-bin', '--search-zip', '-iz', '-ez', '-ig*.z', '--pretty', 'z', '-', '-tzig'].map(deniedFlag)).toEqual([
    '--pre',
    '--hostname-bin',
    '--search-zip',
    '-z',
    ...Array.from({ length: 6 }, () => undefined),
  ])
})

test('a closed folder is left out, except for the paths to open folders inside', () => {
  const disk = createChatDisk()
  for (const name of ['data/ab', 'data/c*d/x', 'data/c*d/y', 'data/e']) mkdirSync(disk.at(name), { recursive: true })
  const data = disk.at('data')
  expect([leftOutBelow(data, [disk.at('other')]), leftOutBelow(data, [data])]).toEqual([[''], []])
  expect(leftOutBelow(data, [path.join(data, 'ab')])).toEqual(['[!a]*', 'a', 'a[!b]*', 'ab?*'])
  expect(leftOutBelow(data, [path.join(data, 'ab'), path.join(data, 'c*d/x')])).toEqual(['e', 'c\\*d/[!x]*', 'c\\*d/x?*'])
  expect(['.', './', '/', './a/b/', '/a/b', 'a//b', 'a/./b', '..'].map((each) => printedSpelling(each, 'linux'))).toEqual([
    '',
    '',
    '/',
    'a/b',
    '/a/b',
    undefined,
    undefined,
    '..',
  ])
})

test('a search includes the chat’s folders that it could not reach by itself', () => {
  const disk = createChatDisk()
  const [closed, project] = [disk.at('Documents'), disk.at('Documents/Project')]
  for (const folder of [project, disk.at('link')]) mkdirSync(folder, { recursive: true })
  disk.write(disk.at('file'), '')
  symlinkSync(disk.home, disk.at('link/home'))
  const search = (line: string, { from = disk.home, readsStdin = false } = {}) =>
    withFoldersPastClosedOnes(words(line), {
      folders: [disk.home, project],
      hostCwd: from,
      isClosed: (place) => place === closed,
      readsStdin,
    })
  expect(search('-i word')).toEqual(['-i', 'word', '.', project])
  expect(search('word .')).toEqual(['word', '.', project])
  expect(search('word link/home')).toEqual(['word', 'link/home', project])
  for (const line of ['.', 'word file', 'word link', 'word Documents/Project']) expect([line, search(line)]).toEqual([line, words(line)])
  expect(search('word', { readsStdin: true })).toEqual(['word'])
  expect(search('word', { from: closed })).toEqual(['word'])
})

test('every name of a command in a script is reported', () => {
  const names: string[] = []
  const script = `a "$(b $(c))" | d; if e; then f; elif g; then h; else i; fi; while j; do (k); done; l() { m; }; $n; for x in y; do o & done`
  forEachCommandName(parse(script), (name) => names.push(name))
  expect(names.join('')).toBe('abcdefghijkmo')
})

test('AppleScript has an alternative', () => {
  expect(osascriptRefusal()).toContain(
    'Calendar, Contacts, Mail, Messages, Notes, Reminders are apps (`tesselwick app catalog apple-calendar`',
  )
})
