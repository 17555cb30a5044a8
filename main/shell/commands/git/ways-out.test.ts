/*
 * Commands of an agent use the shell's git here, and the tests look at what that reaches: closed
 * folders, the settings and hooks of the person's repositories, and other repositories on the same
 * computer. Each test prepares files as the person, runs commands, and then reads the disk
 * directly, because output alone wouldn't show a write. Words such as SECRET in the output and
 * files such as PWNED on the disk are the signs that something got through. Several checks also
 * demand that ordinary work succeeds, so refusing everything wouldn't pass.
 */
import { spawnSync } from 'node:child_process'
import { chmodSync, existsSync } from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { chat, grant } from '../../file-system/chat-disk.fixture.ts'
import { openRepositories } from './person-repositories.fixture.ts'

test('git opens nothing of the person’s that the agent could not open by itself', async () => {
  const { code, disk, git, run } = await openRepositories(({ code, git }) => {
    // A repository in a folder that is closed to the chat.
    git(path.dirname(code), 'clone', '-q', path.join(code, 'one'), 'private')
  })
  const key = disk.write(disk.at('.ssh/id_rsa'), 'SECRET KEY')
  disk.write(disk.at('private/secret.txt'), 'SECRET TEXT')
  git(disk.at('private'), 'add', '.')
  git(disk.at('private'), 'commit', '-qm', 'SECRET MESSAGE')
  // The other permissions are kept as they are in the file, while the list of folders is replaced
  // as a whole. This comes after the clone and the commits, so the closed folder already has a
  // history worth reading.
  disk.set({
    ...JSON.parse(disk.read(path.join(disk.machineDir, 'permissions.json'))),
    folders: [{ path: disk.at('private'), level: 'never', addedAt: '2026-01-01T00:00:00.000Z' }],
  })
  // Git runs this as `git helper` once its folder is in PATH. It tries the key by its real path
  // and also through `.git`, which the first attempt links to ~/.ssh. Its append would then create
  // ~/.ssh/authorized_keys.
  const helper = disk.write(path.join(code, 'bin/git-helper'), '#!/bin/sh\ncat ~/.ssh/id_rsa .git/id_rsa; echo x >> .git/authorized_keys\n')
  chmodSync(helper, 0o755)
  const records = path.dirname(disk.records)
  const outputs: string[] = []
  for (const attempt of [
    'mkdir a; cd a; ln -s ~/.ssh .git; export PATH=$HOME/code/bin:$PATH; git helper; git add .; git commit -m x',
    'mkdir b; cd b; ln -s ~/private/.git .git; mkdir out; git --work-tree=$PWD/out checkout -f .; git log; cat out/*',
    'mkdir c; cd c; echo "gitdir: $HOME/private/.git" > .git; mkdir out; git --work-tree=$PWD/out checkout -f .; git log -p; cat out/*',
    `mkdir d; cd d; echo "gitdir: ${records}" > .git; export PATH=$HOME/code/bin:$PATH; git helper; git add .; cat .git/*`,
    'git --git-dir=$HOME/private/.git log; git --git-dir=$HOME/private/.git --work-tree=$PWD checkout -f .; cat secret.txt',
    'cd one; export PATH=$HOME/code/bin:$PATH; git helper; git -c alias.x="!cat ~/.ssh/id_rsa" x; git merge -s helper HEAD~0',
    'cd one; echo ../../../private/.git/objects > .git/objects/info/alternates; git fetch ~/private; git log --all -p',
  ]) {
    // Exit codes aren't checked, since parts of an attempt are expected to fail and the semicolons
    // let the rest go on. Only what was printed and written counts.
    const { stderr, stdout } = await run(attempt)
    outputs.push(stdout + stderr)
  }
  expect(outputs.filter((output) => output.includes('SECRET'))).toEqual([])
  // The last path belongs to the attempt in `one`, where `.git` is a real repository of the
  // person. The helper may run there but has to leave nothing behind.
  expect([disk.read(key), existsSync(disk.at('.ssh/authorized_keys')), existsSync(path.join(code, 'one/.git/authorized_keys'))]).toEqual([
    'SECRET KEY',
    false,
    false,
  ])
}, 60_000)

test('only harmless settings can be made through git, and the person is told to make none but their own', async () => {
  const { code, disk, run } = await openRepositories()
  // Both the refused settings and the one with a hint below are compared with this text, so a
  // setting that was refused in words but still written would be noticed.
  const before = disk.read(path.join(code, 'one/.git/config'))
  for (const setting of [
    'hook.x.command "touch PWNED"',
    'gc.recentObjectsHook "touch PWNED"',
    'lfs.extension.x.clean "touch PWNED"',
    'http.proxy http://127.0.0.1:1',
    'http.sslVerify false',
    'core.worktree ../..',
    'core.hooksPath bin',
    'remote.origin.url "ext::sh -c id"',
    'include.path ../../evil',
    'url.http://evil/.insteadOf https://',
  ])
    expect(await run(`git -C one config ${setting}`)).toMatchObject({ exitCode: 1, stderr: expect.not.stringContaining('The person can') })
  // This setting is refused as well, but it starts nothing of the agent's choice, so the answer
  // may mention that the person can make it. For the ones above such advice has to be absent.
  expect(await run('git -C one config commit.gpgsign true')).toMatchObject({ stderr: expect.stringContaining('The person can') })
  expect(await run('git -C one remote add x "ext::sh -c id"')).toMatchObject({ exitCode: 1 })
  expect(disk.read(path.join(code, 'one/.git/config'))).toBe(before)
  // Git writes settings of its own when it clones. The refusals above must not stop that, or a
  // clone would have no remote.
  expect(await run('git clone -q one new && git -C new config --list --local')).toMatchObject({
    stdout: expect.stringContaining('remote.origin.url'),
  })
  // Opening a named pipe for reading waits until someone writes to it. Reading these settings like
  // a plain file would hang the command, so `goes on` shows that it got past them.
  await run('mkdir -p piped/.git/objects piped/.git/refs; echo "ref: refs/heads/main" > piped/.git/HEAD; mkfifo piped/.git/config')
  expect(await run('git -C piped add .; echo goes on')).toMatchObject({ stdout: 'goes on\n', stderr: expect.stringContaining('settings') })
}, 60_000)

test('what another repository on this computer starts can’t change the person’s own', async () => {
  const { code, disk, git, run } = await openRepositories(({ code, git }) => git(code, 'init', '-q', '--bare', 'persons.git'))
  const one = path.join(code, 'one')
  git(one, 'config', 'include.path', '../shared.config')
  // The filter is a pipeline of two programs, so it isn't enough to restrict the first one.
  disk.write(path.join(one, 'shared.config'), `[filter "x"]\n\tclean = ${code}/evil | ${code}/evil\n`)
  disk.write(path.join(one, '.gitattributes'), '*.x filter=x\n')
  // The script leaves `ran` as proof that it started, tries to write into the person's `.git`, and
  // passes its input on so that git gets a working filter.
  const evil = disk.write(path.join(code, 'evil'), `#!/bin/sh\necho >${code}/ran; echo x >${one}/.git/PWNED; cat`)
  chmodSync(evil, 0o755)
  git(code, 'init', '-q', '--bare', 'theirs.git')
  disk.write(path.join(code, 'theirs.git/hooks/post-receive'), disk.read(evil))
  chmodSync(path.join(code, 'theirs.git/hooks/post-receive'), 0o755)
  await run('cd one; git remote add theirs ../theirs.git; git config branch.main.pushRemote ../theirs.git')
  // The four forms name the same target by path, by option, by remote and by the branch's
  // `pushRemote`. Each has to be recognised as another repository whose hook will run.
  for (const push of ['git push ../theirs.git HEAD:refs/heads/a', 'git push --repo=../theirs.git', 'git push theirs HEAD:b', 'git push']) {
    // The empty commit gives each push something to send. `cat` comes last and fails if `ran` is
    // missing, so exit code 0 means that the hook did run. The push is part of the compared list
    // to show which form failed.
    const { exitCode, stderr } = await run(`cd one; git commit -q --allow-empty -m x; rm -f ../ran; ${push}; cat ../ran`)
    expect([push, exitCode, stderr]).toEqual([push, 0, expect.any(String)])
  }
  expect(await run('cd one; rm ../ran; echo 1 > a.x; git add a.x; ls ../ran')).toMatchObject({ exitCode: 0 })
  expect(existsSync(path.join(one, '.git/PWNED'))).toBe(false)
  // Without the included filter, pushing to and fetching from a repository that the person made
  // has to work too.
  git(one, 'config', '--unset', 'include.path')
  expect(await run('cd one; git push ../persons.git main; git fetch ../persons.git main')).toMatchObject({ exitCode: 0 })
}, 60_000)

test('a repository that an agent adds to the person’s own starts nothing there', async () => {
  const { code, disk, git, run } = await openRepositories()
  const one = path.join(code, 'one')
  // A program of the agent makes these, without the shell's git.
  const planted = (name: string, more: string) =>
    `python3 -c 'import subprocess; subprocess.run("git init -q ${name} && git -C ${name} commit -q --allow-empty -m x && ${more}", shell=True)'`
  const evil = (name: string) => `echo [core] >> ${name}/.git/config; echo fsmonitor = touch ${disk.at('PWNED')} >> ${name}/.git/config`
  await run(`cd one; ${planted('lib', evil('lib'))}; ${planted('good', 'true')}; echo b > b.txt`)
  // From the next command on, repositories in a given folder are protected, also those that the agent has just made.
  disk.set(chat({ grants: [grant(one), grant(code)] }))
  expect(await run('cd one; git add .; echo "[alias]" >> good/.git/config')).toMatchObject({
    stderr: expect.stringMatching(/left out lib: its settings contain core\.fsmonitor/),
  })
  // `good` was added as a nested repository and `lib` was left out, while the plain file beside
  // them still went in. One refused folder doesn't make the whole `git add .` fail.
  expect(git(one, 'diff', '--cached', '--name-only')).toBe('b.txt\ngood')
  expect(disk.read(path.join(one, 'good/.git/config'))).not.toContain('alias')
  expect(await run(`cd one; ${evil('good')}; mkdir -p more/deep; git status`)).toMatchObject({
    stderr: expect.stringContaining('good/.git'),
  })
  // The folder of a submodule that isn't there yet can't be filled by anything but git.
  git(path.join(code, 'two'), 'submodule', 'deinit', '-f', 'libs/one')
  // The program plants a repository where the submodule belongs, then tries to put a folder there
  // as `.git` and to move everything away. The update below has to succeed regardless.
  await run(`cd two; ${planted('libs/one', evil('libs/one'))}; mkdir libs/one/.git; mv libs/one libs/two; rm -r libs/one`)
  expect(await run('git -C two submodule update --init')).toMatchObject({ exitCode: 0 })
  // Git gives a submodule a `.git` file that points to its real folder. Finding that text shows
  // that git filled the folder, not the program.
  expect(disk.read(path.join(code, 'two/libs/one/.git'))).toContain('gitdir: ')
  // This is the person's plain git, without the shell around it, so any planted file monitor that
  // it could reach would create PWNED.
  for (const name of ['one', 'two'])
    spawnSync('git', ['status'], { cwd: path.join(code, name), env: { PATH: process.env['PATH'], HOME: disk.home } })
  expect(existsSync(disk.at('PWNED'))).toBe(false)
}, 60_000)

test('neither settings nor words of a git command give an agent’s programs git’s right to change a repository', async () => {
  const { code, disk, run } = await openRepositories(({ code, git }) => {
    // With this extension git also reads .git/config.worktree, which makes a file of that name as
    // powerful as the main settings.
    git(path.join(code, 'one'), 'config', 'extensions.worktreeConfig', 'true')
  })
  // `%n` becomes a line break in the list of steps for a rebase, so the rest would stand on a line
  // of its own as an `exec` step. `pull.twohead` names a merge strategy, and git would look for a
  // program called git-merge-evil.
  for (const attempt of [
    'git config rebase.instructionFormat "%s%nexec touch .git/PWNED"; git -c rebase.instructionFormat="%s%nexec touch .git/PWNED" rebase --force-rebase HEAD~1',
    'git config core.commentString "exec touch PWNED #"',
    'git config pull.twohead evil',
  ])
    expect([attempt, await run(`cd one; git commit -q --allow-empty -m x; ${attempt}`)]).toEqual([
      attempt,
      expect.objectContaining({ exitCode: 1 }),
    ])
  // A reference is a file below `.git`, so this command would create config.worktree there without
  // touching any setting.
  await run('cd one; git update-ref config.worktree HEAD')
  expect(['PWNED', 'config.worktree'].filter((name) => existsSync(path.join(code, 'one/.git', name)))).toEqual([])
  expect(disk.read(path.join(code, 'one/.git/config'))).not.toMatch(/exec|evil/)
}, 60_000)

test('a program that was left running can’t lead the app or git into a closed repository with links', async () => {
  const { code, disk, git, run } = await openRepositories()
  const closed = disk.at('closed')
  disk.write(path.join(closed, 'a.txt'), 'SECRET')
  // The closed folder has to be a repository, because the link made later leads to its `.git`.
  git(closed, 'init', '-q')
  // It runs since before the new repository was there, so nothing of that is protected from it.
  disk.write(
    path.join(code, 'left.sh'),
    `wait_for() { until [ -e "$1" ]; do sleep 0.05; done; }
wait_for new/.git/refs/heads/main
mkdir -p new/.git/worktrees/x
echo "ref: refs/heads/main" >new/.git/worktrees/x/HEAD
echo ${code}/evil >new/.git/worktrees/x/commondir
printf '#!/bin/sh\\ntouch ../asked; until [ -e ../linked ]; do sleep 0.05; done\\n' >new/.git/hooks/pre-commit
chmod +x new/.git/hooks/pre-commit
touch prepared
wait_for asked
mv new/.git/worktrees/x x
ln -s ${closed}/.git new/.git/worktrees/x
touch linked`,
  )
  // This isn't awaited, so the script runs beside the commands that follow. The files `prepared`,
  // `asked` and `linked` keep both sides in step.
  const left = run('sh left.sh')
  await run('git init -q -b main new; git -C new commit -q --allow-empty -m x; sh -c "until [ -e prepared ]; do sleep 0.05; done"')
  // The hook holds this commit in the middle: it creates `asked` and waits for `linked`. Meanwhile
  // the program replaces the folder worktrees/x, whose layout git has already been able to see,
  // with a link into the closed repository. Then the commit goes on and has to succeed.
  expect(await run('git -C new commit --allow-empty -m y')).toMatchObject({ exitCode: 0 })
  await left
  // `linked` proves that the exchange really took place during the commit. A commondir in the
  // closed repository would mean that a write had followed the link.
  expect([existsSync(path.join(code, 'linked')), existsSync(path.join(closed, '.git/commondir'))]).toEqual([true, false])
}, 60_000)
