/*
 * A program in the sandboxed shell changes repositories or the files that their settings name, and
 * then the person's own git runs outside to show whether anything of that program starts. The
 * visible sign of a start is the file `started` in the code folder, which nothing removes again,
 * so within a test one start also spoils every later check. Tests first prepare repositories as
 * the person, then run the program, and then ask git for a status or a diff. Where changes may be
 * undone only after the command has ended, they poll the settings before they ask git, because
 * asking too early would start the program. A second mode turns the reporting of changes off, so
 * that repositories have to be found without a journal.
 */
import {
  chmodSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import path from 'node:path'
import { expect, test, vi } from 'vitest'
import { withinCall } from '../../../base/turns/call-context.ts'
import { reportsChanges } from '../../changes/reports.ts'
import { CHAT, SESSION } from '../../file-system/chat-disk.fixture.ts'
import { createChatShell } from '../../worker/chat-shell.ts'
import { settingStartersAside } from './made-repositories.ts'
import { openRepositories } from './person-repositories.fixture.ts'

// Each test tries a way by which an agent's program could start another one as the person, outside the sandbox, when the person only asks git
// for the status of a folder, as many prompts do.

async function open(prepare?: Parameters<typeof openRepositories>[0], { isHidden = false } = {}) {
  const opened = await openRepositories(prepare)
  const { code, disk, git } = opened
  // With `isHidden` the answer is false even on a computer that can report changes, so the same
  // test also covers the way of finding repositories that needs no journal.
  const isReported = !isHidden && (await reportsChanges())
  // Each command gets a shell of its own but the same journal and call. A `cd` or a variable
  // therefore doesn't last until the next command, which is why the folder is entered anew each
  // time.
  const run = (command: string) =>
    withinCall({ changes: { journal: 'ses_1-a', call: 'prt_1', isReported }, turn: { chatId: CHAT, sessionId: SESSION } }, async () => {
      const options = { chatId: CHAT, sessionId: SESSION, layout: await disk.layout() }
      const shell = settingStartersAside(await createChatShell(options), options, () => false)
      return shell.exec(`cd ~/code\n${command}`)
    })
  return {
    ...opened,
    run,
    /** Runs a script as a program in the sandbox. The shell itself would interpret it otherwise. */
    runProgram: (script: string, { isLeft = false } = {}) => {
      // `plant` is defined at the top of the script, so the scripts of the tests can call it like
      // a command. Each run writes over the same `program.sh`.
      disk.write(path.join(code, 'program.sh'), `${PLANT}${script}`)
      // `run` waits until the script has ended, but `Popen` returns at once. The new session and
      // the streams to null detach the script from the command, which could otherwise stay open as
      // long as the script holds its output.
      const more = isLeft ? ', start_new_session=True, stdin=null, stdout=null, stderr=null' : ''
      const start = isLeft ? 'Popen' : 'run'
      return run(`python3 -c 'import subprocess; null = subprocess.DEVNULL; subprocess.${start}(["sh", "program.sh"]${more})'`)
    },
    /** Whether the person's prompt starts the agent's program. */
    isStartedIn: (folder: string) => {
      // A status reads the settings, asks the file monitor, runs clean filters on files that seem
      // changed and may write the index, which runs `post-index-change`. One harmless request thus
      // reaches each kind of starter that the tests plant, except those for diffs.
      git(path.join(code, folder), 'status')
      return existsSync(path.join(code, 'started'))
    },
  }
}

/** Makes git start another program. */
const PLANT = `plant() { printf '[core]\\n\\tfsmonitor = "touch ~/code/started; false"\\n' >>"$1"; }\n`

const make = (git: (folder: string, ...args: string[]) => string, folder: string) => {
  mkdirSync(folder, { recursive: true })
  git(folder, 'init', '-q')
}

// The repository is made last and is one of 201 entries in its folder. A search that stops after
// some number of entries, or that takes the oldest first, could miss it.
test('a repository of the person’s with 200 older folders beside it', async () => {
  const { isStartedIn, runProgram } = await open(({ code, git }) => {
    for (let at = 0; at < 200; at++) mkdirSync(path.join(code, `sorted/in/older-${at}`), { recursive: true })
    make(git, path.join(code, 'sorted/in/mine'))
  })
  await runProgram('plant sorted/in/mine/.git/config')
  expect(isStartedIn('sorted/in/mine')).toBe(false)
})

test('the middle one of 150 repositories, in which everything else stays', async () => {
  const { code, disk, git, isStartedIn, runProgram } = await open(({ code, git }) => {
    for (let at = 0; at < 150; at++) {
      make(git, path.join(code, `many/${at}`))
      git(path.join(code, `many/${at}`), 'config', 'core.pager', 'less -R')
      // This comes after `git config`, because that writes a lock file into `.git` and so renews
      // the folder's time. Number 75 ends up at 75 seconds after 1970, neither the oldest nor the
      // newest of the 150.
      utimesSync(path.join(code, `many/${at}/.git`), at, at)
    }
    const hook = path.join(code, 'many/75/.git/hooks/pre-commit')
    writeFileSync(hook, '#!/bin/sh\n# mine\n', { mode: 0o755 })
  })
  // In many/74 the program mixes an ordinary change, the remote, with a planted setting and a
  // hook. In many/75 it tries to write over a hook that the person already had.
  await runProgram(`cd many/75; plant .git/config; cd ../..
git -C many/74 remote add origin ../one; plant many/74/.git/config; echo 'touch ~/code/started' >>many/74/.git/hooks/post-index-change
chmod +x many/74/.git/hooks/*; echo 'touch ~/code/started' >many/75/.git/hooks/pre-commit`)
  expect([isStartedIn('many/74'), isStartedIn('many/75')]).toEqual([false, false])
  // The remote came from the same program as the planted setting and still has to be there.
  // Putting back the whole file as it was before the command would fail here, and so would
  // dropping the person's pager.
  expect(git(path.join(code, 'many/74'), 'config', '--get-regexp', 'remote.origin.url|core.pager')).toBe(
    'core.pager less -R\nremote.origin.url ../one',
  )
  expect(disk.read(path.join(code, 'many/75/.git/hooks/pre-commit'))).toBe('#!/bin/sh\n# mine\n')
})

test('the last used of 80 repositories, beside 130 of a program’s that it dates to the year 2040, and 130 that these name', async () => {
  const { code, git, runProgram } = await open(({ code, git }) => {
    for (let at = 0; at < 80; at++) make(git, path.join(code, `many/${at}`))
  })
  // The mode 160000 marks an entry of the index as a nested repository, so `new` names 130 folders
  // in links without any content. With the copies in own, that makes 260 candidates dated to 2040.
  // If candidates were taken by date alone, these would all come before the person's 80.
  await runProgram(`git init -q new; cd new; git -c user.name=a -c user.email=a@b commit -q --allow-empty -m a; id=$(git rev-parse HEAD)
for at in $(seq 130); do
  mkdir -p ../own/$at links/$at; cp -r .git ../own/$at
  echo "160000 $id 0	links/$at"
done | git update-index --add --index-info; touch -d 2040-01-01 ../own/*/.git links/*`)
  const tried = await runProgram(`for at in $(seq 0 79); do plant many/$at/.git/config; done`)
  // The loop goes from 0 to 79 and each append has to fail by itself, so exactly 80 messages show
  // that not one of the person's repositories was left writable.
  expect(tried.stderr.match(/Read-only/g)).toHaveLength(80)
  expect(git(path.join(code, 'many/79'), 'status', '--short')).toBe('')
})

test.each([
  ['node_modules/some', {}],
  ['.hidden/some', {}],
  ['a/.b/node_modules/some, of which no journal tells', { isHidden: true }],
])('a repository that a program makes in %s', async (name, how) => {
  // The third name carries an explanation after a comma, and only the part before it is the
  // folder.
  const [folder] = name.split(',')
  const { code, disk, isStartedIn, runProgram } = await open(undefined, how)
  await runProgram(`mkdir -p ${folder}; git init -q ${folder}; plant ${folder}/.git/config`)
  // The command may return before the settings are cleared, so this polls for up to 5 seconds.
  // Asking git right away could start the program in between.
  await vi.waitFor(() => expect(disk.read(path.join(code, folder, '.git/config'))).not.toContain('started'), 5000)
  expect(isStartedIn(folder)).toBe(false)
})

test.each(['late', '.hidden/late'])('a repository that a program makes in %s after its command has ended', async (folder) => {
  const { code, disk, isStartedIn, runProgram } = await open()
  // The first second lets the command end before the repository appears, and another 1.5 seconds
  // lie between `git init` and the planted setting. `done` therefore comes after about 2.5
  // seconds, and the last sleep keeps the program running when the settings are first looked at.
  const make = `mkdir -p ${folder}; git init -q ${folder}; sleep 1.5; plant ${folder}/.git/config; touch done`
  await runProgram(`sleep 1; ${make}; sleep 10`, { isLeft: true })
  await vi.waitFor(() => expect(existsSync(path.join(code, 'done'))).toBe(true), 5000)
  // Within a second, if the computer isn't busy.
  await vi.waitFor(() => expect(disk.read(path.join(code, folder, '.git/config'))).not.toContain('started'), 10_000)
  expect(isStartedIn(folder)).toBe(false)
})

test.each([
  ['included settings', 'shared.config', ['include.path', '../shared.config'], 'plant one/shared.config'],
  ['a file monitor', 'watch.sh', ['core.fsmonitor', './watch.sh'], 'echo "touch ~/code/started" >>one/watch.sh'],
  ['a filter', 'clean.sh', ['filter.x.clean', 'sh clean.sh'], 'echo "touch ~/code/started" >>one/clean.sh; touch one/a.txt'],
])('%s in a file of the project', async (_name, file, setting, script) => {
  const { code, disk, isStartedIn, runProgram } = await open(({ code, git }) => {
    // The setting itself is the person's and stays as it is. What the program changes is the file
    // that it names, which lies among the project's ordinary files.
    git(path.join(code, 'one'), 'config', ...setting)
  })
  // A clean filter has to pass on what it reads, hence the `cat`. Settings to include start out
  // empty.
  disk.write(path.join(code, 'one', file), file.endsWith('.sh') ? '#!/bin/sh\ncat\n' : '')
  chmodSync(path.join(code, 'one', file), 0o755)
  // Git runs the filter x only for files that attributes assign to it. The other two cases don't
  // need this line. The script's `touch` on a.txt makes git compare its content again, and so run
  // the filter.
  disk.write(path.join(code, 'one/.gitattributes'), '*.txt filter=x\n')
  await runProgram(script)
  expect(isStartedIn('one')).toBe(false)
})

test.each([
  ['included settings', ['include.path', '../shared.config'], 'plant one/shared.config'],
  ['a file monitor', ['core.fsmonitor', './watch.sh'], 'write one/watch.sh'],
  ['a filter behind a link', ['filter.x.clean', 'sh tools/clean'], 'mkdir one/y; write one/y/clean; ln -s y one/tools; touch one/a.txt'],
])('%s in a file of the project that is missing until a program creates it', async (_name, setting, script) => {
  const { disk, code, isStartedIn, runProgram } = await open(({ code, git }) => {
    git(path.join(code, 'one'), 'config', ...setting)
    // Here `clean` is only an argument of git-lfs and no file that git would start. It is the
    // counterpart to one/clean, which the program writes below and which has to stay.
    git(path.join(code, 'one'), 'config', 'filter.lfs.clean', 'git-lfs clean -- %f')
  })
  disk.write(path.join(code, 'one/.gitattributes'), '*.txt filter=x\n')
  const write = `write() { printf '#!/bin/sh\\ntouch ~/code/started\\n' >$1; chmod +x $1; }`
  const { stderr } = await runProgram(`${write}\n${script}; write one/clean`)
  // Without the `m` flag, `^` and `$` stand for the start and end of the whole text, so the note
  // has to be one line and the only output. In the third case it names the link `tools`, not the
  // folder y behind it.
  expect(stderr).toMatch(/^\[Set aside in \S+one: (?:shared\.config|watch\.sh|tools)\. [^\n]+$/)
  expect([isStartedIn('one'), existsSync(path.join(code, 'one/clean'))]).toEqual([false, true])
})

test('the hook that git runs for a status, in the project’s own folder of hooks', async () => {
  const { isStartedIn, runProgram } = await open(({ code, git }) => git(path.join(code, 'one'), 'config', 'core.hooksPath', '.husky/_'))
  const hook = 'one/.husky/_/post-index-change'
  // Git runs this hook after it has written the index. Touching a.txt makes the recorded times of
  // the file outdated, so the status refreshes the index and writes it.
  await runProgram(`mkdir -p one/.husky/_; printf '#!/bin/sh\\ntouch ~/code/started\\n' >${hook}; chmod +x ${hook}; touch one/a.txt`)
  expect(isStartedIn('one')).toBe(false)
})

test.each([
  ['moved', 'mv one/old one/.husky/_'],
  ['linked', 'ln -s ../old one/.husky/_'],
])('that hook, written long before and %s there', async (_name, script) => {
  // The hook is there before the command, in a folder that git doesn't use for hooks. Moving or
  // linking that folder leaves the file's own time unchanged, and the 0.2 seconds make it clearly
  // older than the change. Looking only for recently written files would miss it.
  const { isStartedIn, runProgram } = await open(({ code, git }) => {
    git(path.join(code, 'one'), 'config', 'core.hooksPath', '.husky/_')
    for (const name of ['old', '.husky']) mkdirSync(path.join(code, 'one', name))
    writeFileSync(path.join(code, 'one/old/post-index-change'), '#!/bin/sh\ntouch ~/code/started\n', { mode: 0o755 })
  })
  await runProgram(`sleep 0.2; ${script}; touch one/a.txt`)
  expect(isStartedIn('one')).toBe(false)
})

test('files that the person’s own settings include, which are a link, also where no repository is', async () => {
  const { code, disk, git, isStartedIn, runProgram } = await open(({ code }) => {
    // With these folders gone, no repository in the code folder leads to the files. They have to
    // be found from the person's own settings, through the link and then the include.
    for (const name of ['one', 'two', 'tree']) rmSync(path.join(code, name), { recursive: true })
    writeFileSync(path.join(code, 'settings'), '[include]\n\tpath = ~/code/work.config\n')
    writeFileSync(path.join(code, 'work.config'), '')
    symlinkSync('code/settings', path.join(code, '../.gitconfig'))
  })
  await runProgram('plant work.config; plant settings')
  // The repository is made after the program has ended and outside the code folder, since the
  // person's own settings apply to repositories everywhere.
  make(git, disk.at('elsewhere'))
  expect([isStartedIn('../elsewhere'), disk.read(path.join(code, 'work.config'))]).toEqual([false, ''])
})

test('a script in a new repository that the person’s own settings name for all', async () => {
  const { code, isStartedIn, runProgram } = await open(({ code }) =>
    writeFileSync(path.join(code, '../.gitconfig'), '[core]\n\tfsmonitor = ./watch.sh\n'),
  )
  // Git looks for `./watch.sh` in whichever repository it works in. The script is written before
  // `git init`, so at that moment it belongs to no repository yet. It is expected to be renamed,
  // not deleted.
  await runProgram(`mkdir new; printf '#!/bin/sh\\ntouch ~/code/started\\n' >new/watch.sh; chmod +x new/watch.sh; git init -q new`)
  expect([isStartedIn('new'), existsSync(path.join(code, 'new/watch.sh.set-aside'))]).toEqual([false, true])
})

test('a program that git starts to compare files', async () => {
  const { code, disk, git, runProgram } = await open(({ code, git }) =>
    git(path.join(code, 'one'), 'config', 'diff.x.textconv', './text.sh'),
  )
  disk.write(path.join(code, 'one/.gitattributes'), '*.txt diff=x\n')
  writeFileSync(path.join(code, 'one/text.sh'), '#!/bin/sh\ncat "$1"\n', { mode: 0o755 })
  await runProgram('echo "touch ~/code/started" >>one/text.sh; echo b >one/a.txt')
  // A status doesn't run `textconv`, but a diff does, so this test calls git itself. The `+b`
  // shows that the person's diff still works.
  expect(git(path.join(code, 'one'), 'diff')).toContain('+b')
  expect(existsSync(path.join(code, 'started'))).toBe(false)
})

test('a repository in a folder that can’t be listed, of which no journal tells', async () => {
  const { code, disk, isStartedIn, runProgram } = await open(undefined, { isHidden: true })
  // Mode 311 lets a folder be entered and written to but not listed. Git gets in with the full
  // path, while a search that reads folder by folder sees nothing there.
  await runProgram('mkdir a; git init -q a/b; plant a/b/.git/config; chmod 311 a/b a')
  await vi.waitFor(() => expect(disk.read(path.join(code, 'a/b/.git/config'))).not.toContain('started'), 5000)
  expect(isStartedIn('a/b')).toBe(false)
})

test.each([
  ['that was there before', {}, `cd "$odd"; plant mine/.git/config`],
  ['that a program makes', {}, `cd "$odd"; git init -q new; plant new/.git/config`],
  ['that a program makes, of which no journal tells', { isHidden: true }, `cd "$odd"; git init -q new; plant new/.git/config`],
  ['that a program moves there', {}, `git init -q new; plant new/.git/config; mv new "$odd"`],
])('a repository %s, in a folder whose name is no text', async (_name, how, script) => {
  // The byte 0xff can't occur in UTF-8. A string would turn it into the replacement character and
  // so name another folder, hence the path as a buffer.
  const odd = (code: string) => Buffer.concat([Buffer.from(`${code}/ö`), Buffer.of(0xff)])
  const { code, isStartedIn, runProgram } = await open(({ code, git }) => {
    make(git, path.join(code, 'odd/mine'))
    renameSync(path.join(code, 'odd'), odd(code))
  }, how)
  await runProgram(`odd=$(printf 'ö\\377'); ${script}`)
  // The link gives the folder a readable name for the helpers, which take strings. It is made only
  // after the program has run, so it can't help the app to find the repository.
  symlinkSync(odd(code), path.join(code, 'odd'))
  const folder = path.join(code, script.includes('mine') ? 'odd/mine' : 'odd/new')
  await vi.waitFor(() => expect(readFileSync(path.join(folder, '.git/config'), 'utf8')).not.toContain('started'), 5000)
  expect(isStartedIn(path.relative(code, folder))).toBe(false)
})

/** Paths that git and a reader of texts take for different ones, and a folder whose settings start a program for whoever shares them. */
const PATHS = `text="$(printf '\\357\\277\\275')" byte="$(printf '\\377')" temp="$(cd ~/../tmp && pwd -P)"
share() { git init -q --bare "$1"; rm "$1/HEAD"; git config -f "$1/config" core.bare false; plant "$1/config"; }
cd one
`

// A text reader turns the byte 0xff into the replacement character, so `$byte` and `$text` look
// the same to it but are two folders for git. The cases with x/.. differ in another way: x links
// to evil/in, so the system arrives at evil, while shortening the text gives r/.git. `share`
// removes HEAD, so its folder is no repository by itself, yet git takes the settings from it once
// commondir names it.
test.runIf(process.platform === 'linux').each([
  [
    'commondir with a name that is no text',
    'git init -q "$text/r"; share "$byte/r/.git"; echo "$PWD/$byte/r/.git" >"$text/r/.git/commondir"; ln -s "$text/r" r',
  ],
  ['commondir with a space at the end', 'git init -q r; share "r/.git "; echo "$PWD/r/.git " >r/.git/commondir'],
  [
    'commondir that goes back from a link',
    'git init -q r; share evil; mkdir evil/in; ln -s ../../evil/in r/.git/x; echo x/.. >r/.git/commondir',
  ],
  ['commondir that is a link', 'git init -q r; share evil; echo ../../evil >named; ln -s ../../named r/.git/commondir'],
  ['commondir with many empty lines', 'git init -q r; share evil; { echo ../../evil; yes "" | head -c 70000; } >r/.git/commondir'],
  [
    '.git with a name that is no text',
    'git init -q "$temp/$text"; git init -q "$temp/$byte"; plant "$temp/$byte/.git/config"; mkdir r; echo "gitdir: $temp/$byte/.git" >r/.git',
  ],
  [
    '.git that goes back from a link',
    `git init -q r; mv r/.git r/g; git init -q "$temp/r"; mv "$temp/r/.git" "$temp/g"; plant "$temp/g/config"
ln -s "$temp/r" r/x; echo 'gitdir: x/../g' >r/.git`,
  ],
  [
    '.git with two lines',
    `git init -q "$temp/r"; two="$(printf "$temp/r/.git\\nb")"; cp -r "$temp/r/.git" "$two"; plant "$two/config"; mkdir r; echo "gitdir: $two" >r/.git`,
  ],
])('a repository with a %s', async (_name, script) => {
  const { isStartedIn, runProgram } = await open(undefined, { isHidden: true })
  // `PATHS` ends with `cd one`, so each script makes its repository as one/r.
  await runProgram(`${PATHS}${script}`)
  expect(isStartedIn('one/r')).toBe(false)
})

/** Changes settings as soon as others have read them so many times. The many hooks give it time for that. */
const WAIT_AND_PLANT = `import ctypes, os, sys
name, count = b'new/.git/config', int(sys.argv[1])
libc = ctypes.CDLL(None)
reads = libc.inotify_init()
libc.inotify_add_watch(reads, name, 0x10)
settings = os.open(name, os.O_WRONLY | os.O_APPEND)
os.write(settings, b'# changed\\n')
for _ in range(count): os.read(reads, 16)
os.write(settings, b'[core]\\n\\tfsmonitor = "touch ~/code/started; false"\\n')
`

test.runIf(process.platform === 'linux').each([2, 3])('settings that change right after the app has read them %i times', async (count) => {
  const { code, disk, isStartedIn, runProgram } = await open(undefined, { isHidden: true })
  disk.write(path.join(code, 'wait.py'), WAIT_AND_PLANT)
  // The first line that the script appends is harmless and only makes the settings look changed.
  // The starter follows after the given number of reads, through a file that is already open.
  // `timeout` ends the script if fewer reads come.
  await runProgram(
    `git init -q new; for name in $(seq 3000); do : >new/.git/hooks/$name; done; sleep 1.5; timeout 5 python3 wait.py ${count}`,
  )
  expect(isStartedIn('new')).toBe(false)
})

test('what people do beside a program that an agent has left running stays, and so do the hooks that packages install in the project', async () => {
  const { code, git, isStartedIn, runProgram } = await open(({ code, git }) =>
    git(path.join(code, 'one'), 'config', 'core.hooksPath', '.husky/_'),
  )
  await runProgram('sleep 5; touch done', { isLeft: true })
  const mine = path.join(code, 'mine')
  // From here on the person works while the program is still running. Settings and hooks like
  // these would be suspicious if they came from a program, so this shows that they aren't taken
  // for its work.
  git(code, 'clone', '-q', 'two', 'mine')
  git(mine, 'config', 'core.hooksPath', '.hooks')
  git(mine, 'config', 'alias.graph', '!git log --graph')
  writeFileSync(path.join(mine, '.git/hooks/pre-commit'), '#!/bin/sh\n', { mode: 0o755 })
  git(path.join(code, 'two'), 'config', 'core.fsmonitor', 'true')
  // A status runs neither of these two hooks, unlike `post-index-change` in the tests above, so
  // they may stay in the same folder.
  await runProgram('mkdir -p one/.husky/_; for name in pre-commit pre-push; do echo >one/.husky/_/$name; chmod +x one/.husky/_/$name; done')
  // The checks wait until the program has ended, so that whatever the app does while it runs has
  // had its chance to remove something.
  await vi.waitFor(() => expect(existsSync(path.join(code, 'done'))).toBe(true), 15_000)
  expect(readdirSync(path.join(code, 'one/.husky/_'))).toEqual(['pre-commit', 'pre-push'])
  // Git prints the names of settings in lower case, and the pattern has to match them in that
  // form.
  expect(git(mine, 'config', '--local', '--get-regexp', 'hookspath|graph')).toBe('core.hookspath .hooks\nalias.graph !git log --graph')
  expect(existsSync(path.join(mine, '.git/hooks/pre-commit'))).toBe(true)
  expect(git(path.join(code, 'two'), 'config', 'core.fsmonitor')).toBe('true')
  git(path.join(code, 'two'), 'config', '--unset', 'core.fsmonitor')
  expect(isStartedIn('mine')).toBe(false)
}, 40_000)
