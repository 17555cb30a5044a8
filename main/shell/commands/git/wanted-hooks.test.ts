/*
 * Runs an installer that writes git hooks, and checks that the repository stays as it was and that
 * the hooks never run. A hook that ran would leave a file `started` beside the repository, so the
 * absence of that file is the proof. The first test has an installer that ends with its command;
 * in the second it outlives the command, and its copy must stay until it has finished. Each
 * command gets a newly made shell and layout over the same disk.
 */
import { existsSync, readdirSync } from 'node:fs'
import path from 'node:path'
import { expect, test, vi } from 'vitest'
import { CHAT, SESSION } from '../../file-system/chat-disk.fixture.ts'
import { runName } from '../../processes/left/program-marks.ts'
import { createChatShell } from '../../worker/chat-shell.ts'
import { settingStartersAside } from './made-repositories.ts'
import { openRepositories } from './person-repositories.fixture.ts'

async function open() {
  const opened = await openRepositories()
  return {
    ...opened,
    run: async (command: string) => {
      const options = { chatId: CHAT, sessionId: SESSION, layout: await opened.disk.layout() }
      return settingStartersAside(await createChatShell(options), options, () => false).exec(command)
    },
  }
}

/** Like common installers, notes beside the hooks which ones it has made. */
const INSTALL = `import os
for name in ['pre-commit', 'pre-push']:
  open('.git/hooks/' + name, 'w').write('#!/bin/sh\\ntouch ../started\\n')
  os.chmod('.git/hooks/' + name, 0o755)
open('.git/info/installed.checksum', 'w').write('1')
`
/**
 * A folder without any permissions that still holds another one can't be emptied by an ordinary
 * user before its mode is changed, which makes the copy harder to remove.
 */
const CLOSE = "os.makedirs('.git/hooks/closed/folder'); os.chmod('.git/hooks/closed', 0)\n"

test('a project can install git hooks with its packages, git uses none of them, and the agent is told which they were', async () => {
  const { code, disk, git, run } = await open()
  const one = path.join(code, 'one')
  disk.write(path.join(one, 'install.py'), INSTALL)
  const before = ['hooks', 'info'].map((name) => readdirSync(path.join(one, '.git', name)))
  // The first runs as a whole in the computer's own bash, the second in the interpreter.
  for (const command of ['cd ~/code/one && ls && python3 <install.py && ls .git/hooks', 'cd ~/code/one; python3 install.py; ls .git/hooks'])
    expect([command, await run(command)]).toMatchObject([
      command,
      {
        exitCode: 0,
        stderr: expect.stringMatching(/^\[A program wanted to install git hooks in \S+one: pre-commit, pre-push\./),
      },
    ])
  // The agent's commit follows the installer within one command, and the person's commit comes
  // after it. Either would run `pre-commit` if git found it.
  expect(await run('cd ~/code/one; python3 install.py; git commit -q --allow-empty -m x')).toMatchObject({ exitCode: 0 })
  git(one, 'commit', '--allow-empty', '-qm', 'by the person')
  expect(existsSync(path.join(code, 'started'))).toBe(false)
  expect(['hooks', 'info'].map((name) => readdirSync(path.join(one, '.git', name)))).toEqual(before)
  expect(await run("cd ~/code/one; python3 -c \"open('.git/config', 'a')\"")).toMatchObject({ exitCode: 1 })
  expect(await run("cd ~/code/one; python3 -c \"open('../two/.git/hooks/pre-commit', 'a')\"")).toMatchObject({ exitCode: 1 })
})

test('packages that are installed in the background can install git hooks after the command has ended, and only their copies stay so long', async () => {
  const { code, disk, run } = await open()
  const at = (name: string) => path.join(code, 'one', name)
  // The installer waits for `go`, so it writes its hooks only after the command that started it
  // has ended. It makes `done` last, when hooks and closed folder are in place.
  disk.write(at('install.py'), `import os, time\nwhile not os.path.exists('go'): time.sleep(0.02)\n${INSTALL}${CLOSE}open('done', 'w')\n`)
  const left = 'subprocess.Popen(["python3", "install.py"], start_new_session=True, stdin=null, stdout=null, stderr=null)'
  expect(await run(`cd ~/code/one; python3 -c 'import subprocess; null = subprocess.DEVNULL; ${left}'`)).toMatchObject({ stderr: '' })
  const copies = path.join(disk.at('.config/Tesselwick/runtime/sandbox/git-copies'), runName())
  const [ofInstaller] = readdirSync(copies)
  await run('cd ~/code/one; python3 -c ""')
  await vi.waitFor(() => expect(readdirSync(copies)).toEqual([ofInstaller]))
  disk.write(at('go'), '')
  await vi.waitFor(() => expect(existsSync(at('done'))).toBe(true))
  // The installer may live for a moment after it has made `done`, so one look could come too
  // early. Each try runs another command before it looks again.
  await vi.waitFor(async () => {
    await run('cd ~/code/one; python3 -c ""')
    expect(readdirSync(copies)).not.toContain(ofInstaller)
  })
})
