import { spawnSync } from 'node:child_process'
import { existsSync, mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import path from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { call } from '@orpc/server'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { ProcedureContext } from '../../base/procedures.ts'
import { withinCall } from '../../base/turns/call-context.ts'
import { getWorkspaceConfig, setWorkspaceConfig } from '../../base/workspace-config.ts'
import { reportsChanges } from '../../shell/changes/reports.ts'
import { settingStartersAside } from '../../shell/commands/git/made-repositories.ts'
import { openRepositories } from '../../shell/commands/git/person-repositories.fixture.ts'
import { chat, CHAT, grant, SESSION } from '../../shell/file-system/chat-disk.fixture.ts'
import { keepNamedInTemp, showNamedInTemp } from '../../shell/paths/named-in-temp.ts'
import { createChatShell } from '../../shell/worker/chat-shell.ts'
import { createTestActions } from './file-actions.fixture.ts'
import { createFileActionProcedures } from './procedures.ts'

// An agent's programs may do in `/tmp` what they like. What the person's own git finds must start none of them.

/** With a home outside `/tmp`, as people have it: what is in there counts differently. */
async function open() {
  const outside = mkdtempSync(path.resolve('node_modules/home-'))
  onTestFinished(() => rmSync(outside, { recursive: true, force: true }))
  vi.stubEnv('TMPDIR', outside)
  const opened = await openRepositories()
  vi.unstubAllEnvs()
  const { code, disk } = opened
  setWorkspaceConfig(Object.assign({}, getWorkspaceConfig(), { tempFolders: undefined }))
  const isReported = await reportsChanges()
  const changes = { journal: 'ses_1-a', call: 'prt_1', isReported }
  return {
    ...opened,
    /** Runs a script as a program in the sandbox. */
    runProgram: (script: string) =>
      withinCall({ changes, turn: { chatId: CHAT, sessionId: SESSION } }, async () => {
        disk.write(path.join(code, 'program.sh'), `${PLANT}${script}`)
        const options = { chatId: CHAT, sessionId: SESSION, layout: await disk.layout() }
        const shell = settingStartersAside(await createChatShell(options), options, () => false)
        return shell.exec(`python3 -c 'import subprocess; subprocess.run(["sh", "${code}/program.sh"], check=True)'`)
      }),
    isStartedIn: (folder: string) => {
      // Without its settings, it may be no repository any more.
      spawnSync('git', ['status'], { cwd: folder, env: { PATH: process.env['PATH'], HOME: disk.home } })
      return existsSync(path.join(code, 'started'))
    },
  }
}

/** Makes git start another program. */
const PLANT = `plant() { printf '[core]\\n\\tfsmonitor = "touch ~/code/started; false"\\n' >>"$1"; }\n`

test.runIf(process.platform === 'linux').each([
  ['a repository', 'move', ['site'], 'site', 'git init -q site; plant site/.git/config'],
  ['a copy of one', 'copy', ['site'], 'site', 'git init -q site; plant site/.git/config'],
  [
    'one deep inside',
    'move',
    ['site'],
    'site/.a/node_modules/b',
    'mkdir -p site/.a/node_modules; cd site/.a/node_modules; git init -q b; plant b/.git/config',
  ],
  [
    'the file that makes a folder one',
    'copy',
    ['.git'],
    '.',
    'git init -q site; plant site/.git/config; echo "gitdir: $own/site/.git" >.git',
  ],
  [
    'all parts of one',
    'move',
    ['objects', 'refs', 'config', 'HEAD'],
    '.',
    'git init -q --bare .; git config core.bare false; git config core.worktree .; plant config',
  ],
  [
    'a script that the settings of one name',
    'move',
    ['watch.sh'],
    'mine',
    'printf "#!/bin/sh\ntouch ~/code/started\n" >watch.sh; chmod +x watch.sh',
  ],
] as const)('what the person takes out of a chat’s /tmp starts nothing: %s', async (_name, op, names, at, script) => {
  const { disk, git, isStartedIn, runProgram } = await open()
  const { ownTemp = '' } = await disk.layout()
  await runProgram(`own=${ownTemp}; cd /tmp; ${script}`)
  const folder = disk.at('Tesselwick/Files')
  const mine = path.join(folder, 'mine')
  mkdirSync(mine, { recursive: true })
  git(mine, 'init', '-q')
  git(mine, 'config', 'core.fsmonitor', './watch.sh')
  git(mine, 'config', 'core.pager', 'less -R')
  const files = createFileActionProcedures(createTestActions().services)
  const asked = { folder: at === 'mine' ? mine : folder, paths: names.map((name) => path.join(ownTemp, name)) }
  const { failure, placed } = await call(op === 'copy' ? files.copyInto : files.moveInto, asked, { context: {} as ProcedureContext })
  expect([failure, placed.length]).toEqual([null, names.length])
  expect(isStartedIn(path.join(folder, at))).toBe(false)
  expect(git(mine, 'config', 'core.pager')).toBe('less -R')
  expect((await runProgram('')).stderr).toContain('Set aside in')
})

test.runIf(process.platform === 'linux').each([
  ['a folder in the computer’s /tmp', true, []],
  ['one that didn’t exist', false, []],
  ['a folder, where the chat uses all of the computer’s /tmp', true, ['/tmp']],
  ['one that didn’t exist, there', false, ['/tmp']],
])('an agent’s repository starts nothing in what the person has named: %s', async (_name, isThere, given) => {
  const { code, disk, isStartedIn, runProgram } = await open()
  disk.set(chat({ grants: [code, ...given].map((folder) => grant(folder)) }))
  const [harbour, other] = ['harbour-', 'other-'].map((name) => mkdtempSync(`/tmp/${name}`))
  onTestFinished(() => [harbour, other].forEach((folder) => rmSync(folder, { force: true, recursive: true })))
  if (!isThere) rmSync(harbour, { recursive: true })
  await keepNamedInTemp(CHAT, [`${harbour}/index.html`])
  await runProgram(`for at in ${harbour} ${other}; do git init -q $at; plant $at/.git/config; done`)
  showNamedInTemp(CHAT)
  await vi.waitFor(() => expect(disk.read(path.join(harbour, '.git/config'))).not.toContain('started'), 5000)
  expect(isStartedIn(harbour)).toBe(false)
  expect(isStartedIn(other)).toBe(given.length > 0)
})

test.runIf(process.platform === 'linux').each([
  ['in the chat’s own /tmp', []],
  ['in the computer’s', ['/tmp']],
])('nor does one that the person names only after it was made, %s', async (_name, given) => {
  const { code, disk, isStartedIn, runProgram } = await open()
  disk.set(chat({ grants: [code, ...given].map((folder) => grant(folder)) }))
  const harbour = mkdtempSync('/tmp/harbour-')
  onTestFinished(() => rmSync(harbour, { force: true, recursive: true }))
  rmSync(harbour, { recursive: true })
  await runProgram(`git init -q ${harbour}; plant ${harbour}/.git/config`)
  // Until nobody looks any more.
  await sleep(5000)
  await keepNamedInTemp(CHAT, [harbour])
  await runProgram('')
  showNamedInTemp(CHAT)
  await sleep(2500)
  expect(isStartedIn(harbour)).toBe(false)
})

test.runIf(process.platform === 'linux').each([
  ['a link to a folder in it', 'cd /tmp; git init -q evil; plant evil/.git/config; ln -s $own/evil/src ~/code/site; mkdir evil/src'],
  ['a link that is there first', 'mkdir /tmp/evil; ln -s $own/evil ~/code/site; cd /tmp/evil; git init -q; plant .git/config'],
  [
    'several links, by way of what its tools keep',
    'mkdir /tmp/a; ln -s $own/a ~/code/a; cd /tmp/a; ln -s $own/../../tools/*/caches/.b b; ln -s a/b ~/code/site; cd b/; git init -q; plant .git/config',
  ],
])('nor does one in a chat’s own /tmp to which the person comes through %s', async (_name, script) => {
  const { code, disk, isStartedIn, runProgram } = await open()
  const { ownTemp = '', tools } = await disk.layout()
  mkdirSync(path.join(tools?.caches ?? '', '.b'), { recursive: true })
  await runProgram(`own=${ownTemp}; ${script}`)
  expect(isStartedIn(path.join(code, 'site'))).toBe(false)
  // Until nobody looks any more.
  await sleep(5000)
  const { stderr } = await runProgram('cd ~/code/site; git init -q; plant "$(git rev-parse --absolute-git-dir)/config"')
  expect(stderr).toContain('Set aside')
  expect(isStartedIn(path.join(code, 'site'))).toBe(false)
})
