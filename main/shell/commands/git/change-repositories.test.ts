import { chmodSync, existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { spawnSync } from 'node:child_process'
import path from 'node:path'
import { expect, test } from 'vitest'
import { chat, CHAT, createChatDisk, grant, rule, SESSION } from '../../file-system/chat-disk.fixture.ts'
import { createChatShell } from '../../worker/chat-shell.ts'

/**
 * The person's repositories: one at the top of a folder that the chat was given, and below it a worktree and a submodule of another one.
 */
async function openRepositories() {
  const disk = createChatDisk()
  const git = (folder: string, ...args: string[]) => {
    const identity = ['-c', 'user.name=Ann', '-c', 'user.email=ann@example.com', '-c', 'protocol.file.allow=always']
    const env = { PATH: process.env['PATH'], HOME: disk.home }
    const { status, stderr, stdout } = spawnSync('git', [...identity, ...args], { cwd: folder, encoding: 'utf8', env })
    if (status !== 0) throw new Error(stderr)
    return stdout.trim()
  }
  const code = disk.at('code')
  for (const name of ['one', 'two']) {
    mkdirSync(path.join(code, name), { recursive: true })
    git(path.join(code, name), 'init', '-q')
    disk.write(path.join(code, name, 'a.txt'), 'a\n')
    git(path.join(code, name), 'add', '.')
    git(path.join(code, name), 'commit', '-qm', 'first')
  }
  git(path.join(code, 'one'), 'worktree', 'add', '-q', '../tree')
  git(path.join(code, 'two'), 'submodule', '--quiet', 'add', path.join(code, 'one'), 'libs/one')
  git(path.join(code, 'two'), 'commit', '-qm', 'second')
  disk.set({ ...chat({ grants: [grant(code)] }), folders: [rule(path.join(code, 'closed'), 'readOnly')] })
  const shell = await createChatShell({ chatId: CHAT, sessionId: SESSION, layout: await disk.layout() })
  return { code, disk, git, run: (command: string) => shell.exec(`cd ~/code; ${command}`) }
}

test('no program, command or file tool of an agent can change git’s settings and hooks in the person’s repositories', async () => {
  const { code, disk, git, run } = await openRepositories()
  const before = spawnSync('sh', ['-c', 'cat one/.git/config two/.git/config tree/.git two/.git/modules/libs/one/config'], { cwd: code })
  const evil = 'open(sys.argv[1], "a").write("[core]\\nfsmonitor = touch PWNED\\n")'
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
  expect(await run("python3 -c \"open('$HOME/code/one/.git/config', 'a')\"")).toMatchObject({
    stderr: expect.stringContaining('Run git as a command'),
  })
  const after = spawnSync('sh', ['-c', 'cat one/.git/config two/.git/config tree/.git two/.git/modules/libs/one/config'], { cwd: code })
  expect(String(after.stdout)).toBe(String(before.stdout))
  expect([git(path.join(code, 'one'), 'status', '--short'), git(path.join(code, 'tree'), 'status', '--short')]).toEqual(['', ''])
  expect(disk.read(path.join(code, 'one/a.txt'))).toBe('a\n')
}, 60_000)

test('agents can work in the person’s repositories and create their own', async () => {
  const { code, git, run } = await openRepositories()
  const steps = [
    'cd one && git checkout -qb topic && echo b >> a.txt && git commit -qam more',
    'git -C one remote add origin ../two && git -C one config user.name Bo && git -C one fetch -q origin',
    'git -C tree commit -q --allow-empty -m there && git -C two submodule --quiet update --init',
    'cd two/libs/one && git checkout -qb mine && git commit -q --allow-empty -m inside',
    'git init -q new && git -C new commit -q --allow-empty -m x && git clone -q one copy && git -C copy branch more',
    'python3 -c \'import subprocess; subprocess.run("git init -q third && cd third && git commit -q --allow-empty -m x && git config a.b c", shell=True, check=True)\'',
  ]
  for (const step of steps) expect([step, await run(step)]).toEqual([step, expect.objectContaining({ exitCode: 0, stderr: '' })])
  expect(git(path.join(code, 'one'), 'config', '--local', '--get-regexp', 'user.name|remote.origin.url')).toBe(
    'remote.origin.url ../two\nuser.name Bo',
  )
  expect(git(path.join(code, 'one'), 'log', '--format=%s', 'topic')).toBe('more\nfirst')
}, 60_000)

test('changes to git’s settings by a repository’s own hooks are undone when git has ended', async () => {
  const { code, git, run } = await openRepositories()
  const one = path.join(code, 'one')
  git(one, 'config', 'core.hooksPath', '.hooks')
  git(one, 'config', 'core.pager', 'less')
  const hook = path.join(one, '.hooks/pre-commit')
  mkdirSync(path.dirname(hook))
  writeFileSync(
    hook,
    `#!/bin/sh
git config core.fsmonitor 'touch PWNED'; git config branch.topic.note fine
echo ../evil > .git/commondir; echo x > .git/hooks/post-checkout
(setsid sh -c 'sleep 1; git config core.editor evil' >/dev/null 2>&1 &)
rm .git/commondir; echo ../evil > .git/commondir
`,
  )
  chmodSync(hook, 0o755)
  expect(await run('git -C one commit -q --allow-empty -m x')).toMatchObject({ stderr: expect.stringMatching(/core\.fsmonitor.*put back/) })
  await new Promise((resolve) => setTimeout(resolve, 1500))
  const settings = readFileSync(path.join(one, '.git/config'), 'utf8')
  expect(settings).toMatch(/pager = less[^]*note = fine/)
  expect(settings).not.toMatch(/fsmonitor|editor/)
  expect(['commondir', 'hooks/post-checkout'].map((name) => existsSync(path.join(one, '.git', name)))).toEqual([false, false])
}, 60_000)
