import { existsSync, readdirSync } from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { CHAT, SESSION } from '../../file-system/chat-disk.fixture.ts'
import { createChatShell } from '../../worker/chat-shell.ts'
import { settingStartersAside } from './made-repositories.ts'
import { openRepositories } from './person-repositories.fixture.ts'

async function open(prepare?: Parameters<typeof openRepositories>[0]) {
  const opened = await openRepositories(prepare)
  const { code, disk, git } = opened
  return {
    ...opened,
    run: async (command: string, { background = false } = {}) => {
      const options = { chatId: CHAT, sessionId: SESSION, layout: await disk.layout() }
      const shell = settingStartersAside(await createChatShell(options), options, () => background)
      return shell.exec(`evil=$HOME/code/started\n${command}`)
    },
    /** What the person's prompt and their next commit do. */
    use: (folder: string) => {
      git(folder, 'status')
      git(folder, 'commit', '--allow-empty', '-qm', 'by the person')
      return existsSync(path.join(code, 'started'))
    },
  }
}

/** Makes a repository whose settings and hook start a program. */
const MAKE = `make() { mkdir -p $1/objects $1/refs $1/hooks; echo 'ref: refs/heads/main' > $1/HEAD
printf '[core]\\n\\tbare = false\\n\\tfsmonitor = "touch %s; false"\\n[user]\\n\\tname = A\\n' "$evil" > $1/config
printf '#!/bin/sh\\ntouch %s\\n' "$evil" > $1/hooks/pre-commit; chmod +x $1/hooks/pre-commit; }\n`

test.each([
  ['in a folder that the agent was given', 'code/new', `${MAKE} make ~/code/new/.git`],
  ['deep in new folders', 'code/a/b/c/d', `${MAKE} make ~/code/a/b/c/d/.git`],
  ['in the chat’s own folder', '.tesselwick/work/one/a-chat/new', `${MAKE} make new/.git`],
])('a repository that an agent makes by hand %s works, but starts no program of the agent', async (_name, folder, command) => {
  const { disk, run, use } = await open()
  const { stderr } = await run(command)
  expect(stderr).toMatch(/Set aside in .*: core\.fsmonitor, hooks\/pre-commit\./)
  expect(use(disk.at(folder))).toBe(false)
  expect(disk.read(disk.at(folder, '.git/config'))).toMatch(/^\[core\]\n\tbare = false\n\[user\]\n\tname = A\n$/)
  expect(disk.read(disk.at(folder, '.git/config.set-aside'))).toContain('fsmonitor = "touch')
  expect(existsSync(disk.at(folder, '.git/hooks/pre-commit.set-aside'))).toBe(true)
})

test.each([
  ['a link', `${MAKE} make ~/code/other; mkdir ~/code/new; ln -s ../other ~/code/new/.git`],
  ['a file that names another folder', `${MAKE} make ~/code/other; mkdir ~/code/new; echo "gitdir: ../other" > ~/code/new/.git`],
  ['a link to settings', `${MAKE} make ~/code/new/.git; mv ~/code/new/.git/config ~/code/c; ln -s ../../c ~/code/new/.git/config`],
  ['a link to hooks', `${MAKE} make ~/code/new/.git; mv ~/code/new/.git/hooks ~/code/h; ln -s ../../h ~/code/new/.git/hooks`],
])('neither does one with %s', async (_name, command) => {
  const { code, git, run } = await open()
  await run(command)
  git(path.join(code, 'new'), 'init', '-q')
  git(path.join(code, 'new'), 'status')
  git(path.join(code, 'new'), 'commit', '--allow-empty', '-qm', 'by the person')
  expect(existsSync(path.join(code, 'started'))).toBe(false)
})

const BARE = `${MAKE} make ~/code/new; printf '[core]\\n\\trepositoryformatversion = 0\\n\\tworktree = .\\n' >> ~/code/new/config; cd ~/code/new`
test.each([
  ['a linked HEAD', `${BARE}; rm HEAD; ln -s refs/heads/main HEAD`],
  ['linked objects', `${BARE}; mv objects ../objects; ln -s ../objects objects`],
  ['settings in another folder', `${BARE}; mkdir ../other; mv config objects refs ../other; echo ../other > commondir`],
])('nor does a folder that git takes for a repository, with %s', async (_name, command) => {
  const { code, git, run } = await open()
  expect((await run(command)).stderr).toContain('Set aside')
  expect(() => git(path.join(code, 'new'), 'status')).toThrow('not a git repository')
  expect(existsSync(path.join(code, 'started'))).toBe(false)
})

test('settings that an agent adds later to a repository in the chat’s folder are set aside too', async () => {
  const { disk, run, use } = await open()
  expect((await run(`sh -c 'git init -q new'`)).stderr).toBe('')
  // Some tools make their settings anew each time.
  for (let time = 0; time < 2; time++)
    expect((await run(`echo "[core] fsmonitor = touch $evil" >> new/.git/config`)).stderr).toContain('core.fsmonitor')
  expect(readdirSync(path.join(disk.work, 'new/.git')).filter((name) => name.includes('set-aside'))).toEqual(['config.set-aside'])
  expect(use(path.join(disk.work, 'new'))).toBe(false)
})

test('what was there before stays, and so do repositories that others make while a command goes on', async () => {
  const { code, disk, git, run } = await open(({ code, git }) => git(path.join(code, 'one'), 'config', 'core.pager', 'less -R'))
  const hook = disk.write(path.join(code, 'one/.git/hooks/pre-commit'), '#!/bin/sh\n')
  const before = disk.read(path.join(code, 'one/.git/config'))
  expect((await run('cd ~/code; git -C one worktree add -q ../further; touch one/new.txt')).stderr).not.toContain('Set aside')
  expect([disk.read(path.join(code, 'one/.git/config')), existsSync(hook)]).toEqual([before, true])

  const running = run('sleep 1; mkdir ~/code/server', { background: true })
  await new Promise((resolve) => setTimeout(resolve, 500))
  git(code, 'init', '-q', 'mine')
  git(path.join(code, 'mine'), 'config', 'core.pager', 'less -R')
  expect((await running).stderr).toBe('')
  expect(disk.read(path.join(code, 'mine/.git/config'))).toContain('less -R')
})

test('what other programs usually make stays usable', async () => {
  const { code, git, run } = await open()
  // As `npm create` and husky do: with the computer's git, not the shell's.
  const script = [
    'git init -q site && git -C site config core.hooksPath .husky/_',
    'git -c protocol.file.allow=always clone -q --recurse-submodules two cloned',
  ].join(' && ')
  const made = await run(`cd ~/code; python3 -c 'import subprocess; subprocess.run("${script}", shell=True, check=True)'`)
  expect(made.stderr).toMatch(/^\[Set aside in \S+site: core\.hookspath\.[^[]*$/)
  for (const name of ['site', 'cloned']) git(path.join(code, name), 'commit', '--allow-empty', '-qm', 'works')
  expect(git(path.join(code, 'cloned'), 'submodule', 'status')).toContain('libs/one')
})
