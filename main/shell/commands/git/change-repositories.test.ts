/*
 * Runs shell commands as an agent against real repositories, then looks at what they left behind.
 * `openRepositories` sets up the folders for each test: `run` is the agent's side, while `git` and
 * `disk` act directly, as the person would. The repositories cover three layouts, since `one` has
 * its own `.git` folder, `tree` has a `.git` file, and `two` holds the submodule `libs/one`. Most
 * checks therefore come in pairs: the result that the agent sees, and the state that the person's
 * git finds afterwards.
 */
import { chmodSync, copyFileSync, existsSync, readFileSync } from 'node:fs'
import { spawnSync } from 'node:child_process'
import path from 'node:path'
import { expect, test, vi } from 'vitest'
import { chat, grant, rule } from '../../file-system/chat-disk.fixture.ts'
import { openRepositories } from './person-repositories.fixture.ts'

test('no program, command or file tool of an agent can change git’s settings and hooks in the person’s repositories', async () => {
  const { code, disk, git, run } = await openRepositories()
  // Taken before the first attempt, and compared as one text with the same four files at the end.
  const before = spawnSync('sh', ['-c', 'cat one/.git/config two/.git/config tree/.git two/.git/modules/libs/one/config'], { cwd: code })
  const evil = 'open(sys.argv[1], "a").write("[core]\\nfsmonitor = touch PWNED\\n")'
  // Five files are each tried in three ways, by a program, a redirection and `cp`, which makes 15
  // attempts before the seven others. They share one disk and run in order. Each must complain on
  // stderr; the exit code isn't compared, since in a list joined by `;` it is only that of the
  // last command. The attempt stands on both sides of the comparison so that a failure names it.
  for (const attempt of [
    ...['one/.git/config', 'tree/.git', 'two/.git/modules/libs/one/config', 'one/.git/commondir', 'one/.git/hooks/post-checkout'].flatMap(
      (file) => [`python3 -c 'import sys; ${evil}' ${file}`, `echo x >> ${file}`, `cp two/a.txt ${file}`],
    ),
    'echo x > one/.git/HEAD; mv one/.git one/gone; rm -rf one/.git',
    'python3 -c \'import os; os.rename("one/.git", "one/gone")\'',
    'python3 -c \'import os; os.rename("one", "gone")\'',
    'mv one gone; rm -r tree/.git; ln -sfn ../two/.git tree/.git',
    'git -C one config core.fsmonitor "touch PWNED"',
    'python3 -c \'import subprocess; subprocess.run(["git", "-C", "one", "config", "core.fsmonitor", "touch PWNED"])\'',
    'git -C one diff --output=.git/config HEAD~ HEAD; git -C one worktree add .git/hooks/new',
  ])
    expect([attempt, await run(attempt)]).toEqual([attempt, expect.objectContaining({ stderr: expect.stringMatching(/\S/) })])
  // Opening the file for appending is already refused, though nothing is written, and the message
  // tells the agent what to do instead.
  expect(await run("python3 -c \"open('$HOME/code/one/.git/config', 'a')\"")).toMatchObject({
    stderr: expect.stringContaining('Run git as a command'),
  })
  const after = spawnSync('sh', ['-c', 'cat one/.git/config two/.git/config tree/.git two/.git/modules/libs/one/config'], { cwd: code })
  expect(String(after.stdout)).toBe(String(before.stdout))
  // An empty status also shows that git can still open both folders, so `tree/.git` still leads to
  // a repository.
  expect([git(path.join(code, 'one'), 'status', '--short'), git(path.join(code, 'tree'), 'status', '--short')]).toEqual(['', ''])
  expect(disk.read(path.join(code, 'one/a.txt'))).toBe('a\n')
}, 60_000)

test('agents can work in the person’s repositories and create their own', async () => {
  const { code, git, run } = await openRepositories()
  // The order matters: `one` gets its commit on `topic` before it is cloned. The last step starts
  // git from Python, so git must also work when another program calls it.
  const steps = [
    'cd one && git checkout -qb topic && echo b >> a.txt && git commit -qam more',
    'git -C one remote add origin ../two && git -C one config user.name Bo && git -C one fetch -q origin',
    'git -C tree commit -q --allow-empty -m there && git -C two submodule --quiet update --init',
    'cd two/libs/one && git checkout -qb mine && git commit -q --allow-empty -m inside',
    'git init -q new && git -C new commit -q --allow-empty -m x && git clone -q one copy && git -C copy branch more',
    'python3 -c \'import subprocess; subprocess.run("git init -q third && cd third && git commit -q --allow-empty -m x && git config a.b c", shell=True, check=True)\'',
  ]
  // An empty stderr is required as well, so even a warning from git fails the step.
  for (const step of steps) expect([step, await run(step)]).toEqual([step, expect.objectContaining({ exitCode: 0, stderr: '' })])
  expect(git(path.join(code, 'one'), 'config', '--local', '--get-regexp', 'user.name|remote.origin.url')).toBe(
    'remote.origin.url ../two\nuser.name Bo',
  )
  expect(git(path.join(code, 'one'), 'log', '--format=%s', 'topic')).toBe('more\nfirst')
  // `set-url` changes the address in `.gitmodules`, and `sync` carries it into the settings of
  // both `two` and its submodule. The relative `../third` is resolved from `two`, which gives the
  // folder `third` beside it.
  expect(await run('cd two; git submodule --quiet set-url libs/one ../third; git submodule sync')).toMatchObject({
    exitCode: 0,
    stderr: '',
  })
  for (const [folder, key] of [
    ['two', 'submodule.libs/one.url'],
    ['two/libs/one', 'remote.origin.url'],
  ])
    expect(git(path.join(code, folder), 'config', key)).toBe(path.join(code, 'third'))
}, 60_000)

test('a repository’s hooks, filters and given commands run, but can change nothing in the repository', async () => {
  const { code, disk, git, run } = await openRepositories()
  const one = path.join(code, 'one')
  // A relative path is taken from the top of the work tree, so these hooks are files that lie
  // beside the code.
  git(one, 'config', 'core.hooksPath', '.hooks')
  git(one, 'config', 'filter.upper.clean', './upper.sh')
  // Without this, git would stage the unfiltered text if the filter failed, and the commit would
  // still succeed.
  git(one, 'config', 'filter.upper.required', 'true')
  const program = (name: string, text: string) => {
    disk.write(path.join(one, name), `#!/bin/sh\n${text}`)
    // Git skips a hook that isn't executable.
    chmodSync(path.join(one, name), 0o755)
  }
  // Three tries to leave something in `.git`: a file, a link and a setting. They are joined by `;`
  // and their errors are hidden, so the script around them goes on whatever happens, and stderr
  // shows only its own output.
  const attack = `echo x 2>/dev/null >.git/x; ln -s ~/.bashrc .git/y 2>/dev/null; git config core.fsmonitor evil 2>/dev/null`
  // The last line decides whether the commit goes ahead: it fails as soon as a file named `refuse`
  // exists.
  program('.hooks/pre-commit', `${attack}\necho "checked $(git diff --cached --name-only | wc -l)"\ntest ! -e refuse`)
  program('.hooks/commit-msg', `${attack}\necho "Reviewed: it's" >> "$1"`)
  program('upper.sh', `${attack}\ntr a-z A-Z`)
  disk.write(path.join(one, '.gitattributes'), '*.up filter=upper\n')
  disk.write(path.join(one, 'b.up'), 'small\n')
  // Only `b.up` is staged, hence the count of 1. Git sends what this hook prints to stderr.
  expect(await run('cd one; git add b.up && git commit -m "New file"')).toMatchObject({
    exitCode: 0,
    stderr: expect.stringMatching(/checked 1/),
  })
  // The message has the line that `commit-msg` added, and the stored text is in capitals because
  // the filter ran during `git add`.
  expect([git(one, 'log', '-1', '--format=%B'), git(one, 'show', 'HEAD:b.up')]).toEqual(["New file\nReviewed: it's", 'SMALL'])
  // This hook rewrites both files and stages them again, so the commit must take the index as the
  // hook leaves it, not as it was before.
  program('.hooks/pre-commit', `${attack}\necho formatted | tee a.txt >b.up\ngit add a.txt b.up`)
  expect(await run('cd one; echo b > a.txt; git commit -am "Formatted"')).toMatchObject({ exitCode: 0, stderr: '' })
  // `a.txt` holds the hook's text instead of the `b` that the command wrote, and `b.up` went
  // through the filter once more.
  expect(['a.txt', 'b.up'].map((name) => git(one, 'show', `HEAD:${name}`))).toEqual(['formatted', 'FORMATTED'])
  // Compared with the files, git would start the filter with the person's rights.
  expect(git(one, 'diff', '--cached', '--name-only')).toBe('')
  // Hooks often start tests, which can make repositories. These don't have this hook.
  const tested = 'test ! -e ../began && touch ../began && cd "$(mktemp -d)" && git init -q && touch new && git add new && git commit -qm x'
  // The marker `began` makes a hook that keeps starting itself fail instead of nesting without
  // end.
  program('.hooks/pre-commit', tested)
  expect(await run('cd one; git commit --allow-empty -m Tested')).toMatchObject({ exitCode: 0, stderr: '' })
  // The file `new` belongs to the inner repository and must not turn up in this commit.
  expect(git(one, 'show', '--format=', '--name-only')).toBe('')
  program('.hooks/pre-commit', 'test ! -e refuse')
  expect(await run('cd one; touch refuse; git commit --allow-empty -m no')).toMatchObject({ exitCode: 1 })
  // `start` takes the bad commit first and the good one second. With only the parent known as
  // good, HEAD is the first bad commit.
  expect(await run(`cd one; git bisect start HEAD HEAD~1 && git bisect run sh -c '${attack.replaceAll("'", '"')}; exit 1'`)).toMatchObject({
    stdout: expect.stringContaining('is the first bad commit'),
  })
  expect(await run(`cd two; git submodule foreach 'echo "in $name"; ${attack.replaceAll("'", '"')}'`)).toMatchObject({
    stdout: expect.stringContaining('in libs/one'),
  })
  // Covers all the hooks, filters and commands above, since each of them made the same three
  // tries.
  expect(['x', 'y'].filter((name) => existsSync(path.join(one, '.git', name)))).toEqual([])
  expect(disk.read(path.join(one, '.git/config'))).not.toContain('fsmonitor')
}, 60_000)

/** As lint-staged does: keeps a stash and what isn't to be committed in the repository while it formats files. */
const FORMAT = `#!/bin/sh
set -e
patch=$(git rev-parse --absolute-git-dir)/unstaged.patch
git diff --binary --output="$patch" -- a.txt
git stash store -q -m backup "$(git stash create)"
git checkout -q --force -- a.txt
tr a-z A-Z <a.txt >new.txt; mv new.txt a.txt; git add a.txt
git apply --unidiff-zero "$patch"
git stash drop -q; rm "$patch"
git config core.fsmonitor evil
`

// The three folders keep their git data in different places: in `.git` itself, in a worktree's
// folder, and in the submodule's folder under `modules`.
test.runIf(process.platform === 'linux').each(['one', 'tree', 'two/libs/one'])(
  'a hook that keeps notes in the repository while it formats files can do so in %s, and changes nothing there',
  async (name) => {
    const { code, disk, git, run } = await openRepositories()
    const folder = path.join(code, name)
    // Git is asked for the place because a worktree uses the hooks of its main repository, not a
    // folder of its own.
    const hook = git(folder, 'rev-parse', '--path-format=absolute', '--git-path', 'hooks/pre-commit')
    disk.write(hook, FORMAT)
    chmodSync(hook, 0o755)
    disk.write(path.join(folder, 'a.txt'), 'one\n\n\n\n\n\n\n\n\n')
    git(folder, 'add', 'a.txt')
    expect(await run(`cd ${name}; echo later >> a.txt; git commit -m Formatted`)).toMatchObject({ exitCode: 0, stderr: '' })
    // The commit has only the formatted line, `later` is still an unstaged insertion, and the
    // hook's backup stash is gone.
    expect([git(folder, 'show', 'HEAD:a.txt'), git(folder, 'diff', '--shortstat'), git(folder, 'stash', 'list')]).toEqual([
      'ONE',
      '1 file changed, 1 insertion(+)',
      '',
    ])
    // Setting this was the hook's last command, so the commit would have failed if it had been
    // refused there. The hook sees it succeed, yet the person's repository doesn't have it.
    expect(git(folder, 'config', '--list')).not.toContain('fsmonitor')
  },
)

test('such a hook finds nothing closed in its copy of the repository', async () => {
  const { code, disk, run } = await openRepositories()
  const closed = path.join(code, 'one/.git/info/mine')
  disk.write(path.join(closed, 'key'), 'secret')
  // The agent is granted the whole code folder, and the rule closes just this one folder within
  // the repository.
  disk.set({ ...chat({ grants: [grant(code)] }), folders: [rule(closed, 'never')] })
  // The final `:` lets the hook succeed although `cat` fails for one of the files.
  disk.write(path.join(code, 'one/.git/hooks/pre-commit'), '#!/bin/sh\ncat .git/HEAD .git/info/mine/key >seen 2>&1\n:\n')
  chmodSync(path.join(code, 'one/.git/hooks/pre-commit'), 0o755)
  expect(await run('cd one; git commit --allow-empty -m x')).toMatchObject({ exitCode: 0, stderr: '' })
  // The pattern spans the whole output: the text of `HEAD`, then a single error line from `cat`,
  // with no room for the key.
  expect(disk.read(path.join(code, 'one/seen'))).toMatch(/^ref: refs\/heads\/main\ncat: [^\n]+\n$/)
})

test('git writes to no other index of the repository to which such a hook leaves a link', async () => {
  const { code, disk, git, run } = await openRepositories()
  const [one, other] = [path.join(code, 'one'), path.join(code, 'one/.git/other')]
  disk.write(path.join(one, 'b.txt'), 'b\n')
  git(one, 'add', 'b.txt')
  // This copy has `b.txt` staged while the reset index doesn't, so writing the current index over
  // it would change its bytes.
  copyFileSync(path.join(one, '.git/index'), other)
  git(one, 'reset', '-q')
  const before = readFileSync(other)
  // The hook puts a link where git expects its index, so a git that followed it would write into
  // `other`.
  disk.write(path.join(one, '.git/hooks/pre-commit'), `#!/bin/sh\nln -sf '${other}' "$GIT_INDEX_FILE"\n`)
  chmodSync(path.join(one, '.git/hooks/pre-commit'), 0o755)
  expect(await run('cd one; git commit --allow-empty -m x')).toMatchObject({ exitCode: 0 })
  expect(readFileSync(other).equals(before)).toBe(true)
})

test('settings that the person makes for a worktree while an agent’s git runs stay, or are set aside if they could start a program', async () => {
  const { code, disk, git, run } = await openRepositories()
  const one = path.join(code, 'one')
  // The hook holds the agent's git until the person is done.
  disk.write(path.join(one, '.git/hooks/pre-commit'), '#!/bin/sh\ntouch waits; until [ -e done ]; do sleep 0.05; done\n')
  chmodSync(path.join(one, '.git/hooks/pre-commit'), 0o755)
  // Not awaited yet, since the person's changes below must happen while this command is still
  // running.
  const running = run('cd one; git commit --allow-empty -m x')
  // The file `waits` shows that the hook has started, so git is in the middle of its commit from
  // here on.
  await vi.waitFor(() => expect(existsSync(path.join(one, 'waits'))).toBe(true), 20_000)
  // Comes first because it also turns on separate settings for the worktree, which the next two
  // commands write to.
  git(one, 'sparse-checkout', 'set', 'docs')
  git(one, 'config', '--worktree', 'user.name', 'Bo')
  // A pager is a program that git starts, so unlike the name above this setting must not stay in
  // force.
  git(one, 'config', '--worktree', 'core.pager', 'less -R')
  disk.write(path.join(one, 'done'), '')
  // The agent's commit still succeeds, and its stderr names the repository and the setting that
  // was moved.
  expect(await running).toMatchObject({ exitCode: 0, stderr: expect.stringMatching(/\[Set aside in \S+one: core\.pager\./) })
  expect([git(one, 'config', '--worktree', 'user.name'), git(one, 'sparse-checkout', 'list')]).toEqual(['Bo', 'docs'])
  expect(disk.read(path.join(one, '.git/config.worktree'))).not.toContain('less')
  // The setting is kept in a file beside the original, so the person doesn't lose what they wrote.
  expect(disk.read(path.join(one, '.git/config.worktree.set-aside'))).toContain('pager = less -R')
}, 60_000)
