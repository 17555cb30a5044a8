import { spawnSync } from 'node:child_process'
import { mkdirSync } from 'node:fs'
import path from 'node:path'
import { chat, CHAT, createChatDisk, grant, rule, SESSION } from '../../file-system/chat-disk.fixture.ts'
import { createChatShell } from '../../worker/chat-shell.ts'

type Person = { code: string; git: (folder: string, ...args: string[]) => string }

/**
 * The person's repositories in a folder that the chat was given: one at the top of a folder, and below it a worktree and a submodule of
 * another one. `prepare` makes more.
 */
export async function openRepositories(prepare?: (person: Person) => void) {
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
    git(path.join(code, name), 'init', '-q', '-b', 'main')
    disk.write(path.join(code, name, 'a.txt'), 'a\n')
    git(path.join(code, name), 'add', '.')
    git(path.join(code, name), 'commit', '-qm', 'first')
  }
  git(path.join(code, 'one'), 'worktree', 'add', '-q', '../tree')
  git(path.join(code, 'two'), 'submodule', '--quiet', 'add', path.join(code, 'one'), 'libs/one')
  git(path.join(code, 'two'), 'commit', '-qm', 'second')
  prepare?.({ code, git })
  disk.set({ ...chat({ grants: [grant(code)] }), folders: [rule(path.join(code, 'closed'), 'readOnly')] })
  /** Runs a command with the rules as they are now. */
  const run = async (command: string) => {
    const shell = await createChatShell({ chatId: CHAT, sessionId: SESSION, layout: await disk.layout() })
    return shell.exec(`cd ~/code; ${command}`)
  }
  return { code, disk, git, run }
}
