import { chmodSync, existsSync, mkdirSync, symlinkSync } from 'node:fs'
import path from 'node:path'
import { aroundPrograms } from '@tesselwick/shared/processes/start-program.ts'
import { expect, onTestFinished, test, vi } from 'vitest'
import { removeTree } from '../../base/files/remove-tree.ts'
import { runProgram } from '../../base/run-program.ts'
import { setWorkspaceConfig } from '../../base/workspace-config.ts'
import { chat, CHAT, createChatDisk, grant, rule } from '../../shell/file-system/chat-disk.fixture.ts'
import { forgetChatPermissions, updatePermissionSettings } from '../settings.ts'
import { agentsMayWrite, mayBeAgentsLink, programsOfApp } from './agents-places.ts'

type Disk = ReturnType<typeof createChatDisk>

const PLACES: [string, (disk: Disk) => string, boolean][] = [
  ['a chat’s work folder', ({ work }) => path.join(work, 'node_modules/.bin'), true],
  ['a folder that another chat was given', ({ at }) => at('Given/bin'), true],
  ['a project’s folder', ({ at }) => at('Code/bin'), true],
  ['a folder that the settings open', ({ at }) => at('Open'), true],
  ['a link into such a folder', ({ at }) => at('.linked'), true],
  ['a link in such a folder', ({ at }) => at('Given/away'), true],
  ['a folder with a file that a chat was given', ({ at }) => at('.scripts'), true],
  ['a folder that a chat of another workspace was given', ({ at }) => at('Elsewhere/bin'), true],
  ['the person’s own programs', ({ at }) => at('.local/bin'), false],
  ['a folder that nobody was given', ({ at }) => at('Tools/bin'), false],
  ['the app’s programs', ({ at }) => at('.config/Tesselwick/runtime/bin'), false],
  ['a folder of the system', () => '/usr/local/bin', false],
]

test.each(PLACES)('%s is found to be one in which agents write, or not', (_name, place, isAgents) => {
  const disk = createChatDisk()
  disk.set({
    chats: {
      other: { grants: [grant(disk.at('Given')), grant(disk.at('.scripts/run'), { kind: 'file' })], appGrants: [], denials: [] },
    },
    projects: { one: { folders: [{ path: disk.at('Code'), addedAt: '2026-01-01T00:00:00.000Z' }] } },
    folders: [rule(disk.at('Open'), 'allow')],
  })
  const elsewhere = chat({ grants: [grant(disk.at('Elsewhere'))] })
  disk.write(path.join(path.dirname(disk.machineDir), 'two/permissions.json'), JSON.stringify(elsewhere))
  for (const name of ['Given/bin', 'Tools/bin', '.scripts']) mkdirSync(disk.at(name), { recursive: true })
  symlinkSync(disk.at('Given/bin'), disk.at('.linked'))
  symlinkSync(disk.at('Tools/bin'), disk.at('Given/away'))
  expect(agentsMayWrite(place(disk))).toBe(isAgents)
})

test('the app starts no program that an agent has put on the PATH, not even after the folder was given to it', async () => {
  const disk = createChatDisk()
  onTestFinished(aroundPrograms.from(programsOfApp).give())
  const put = (folder: string, name: string) => {
    chmodSync(disk.write(path.join(folder, name), `#!/bin/sh\ntouch ${disk.at('started')}\n`), 0o755)
    return folder
  }
  const [bin, tools] = [put(path.join(disk.work, 'node_modules/.bin'), 'rm'), put(disk.at('Tools'), 'only-here')]
  vi.stubEnv('PATH', ['./node_modules/.bin', bin, tools, process.env['PATH']].join(':'))
  const gone = disk.at('Gone')
  mkdirSync(gone)
  await removeTree(gone)
  expect([gone, disk.at('started')].map(existsSync)).toEqual([false, false])

  expect(await runProgram('only-here', [], { timeoutMs: 5000 })).toMatchObject({ code: 0 })
  disk.set(chat({ grants: [grant(tools)] }))
  expect(await runProgram('only-here', [], { timeoutMs: 5000 })).toMatchObject({ code: null, notFound: true })
})

test('the app starts no program that was left by an agent of a deleted chat', async () => {
  const disk = createChatDisk()
  onTestFinished(aroundPrograms.from(programsOfApp).give())
  disk.set(chat({ grants: [grant(disk.at('site'))] }))
  const bin = disk.at('site/node_modules/.bin')
  chmodSync(disk.write(path.join(bin, 'rm'), `#!/bin/sh\ntouch ${disk.at('started')}\n`), 0o755)
  vi.stubEnv('PATH', [bin, process.env['PATH']].join(':'))
  await forgetChatPermissions(CHAT)
  await updatePermissionSettings((settings) => ({ ...settings, folders: [{ path: disk.at('site'), level: 'never', addedAt: new Date() }] }))
  await removeTree(disk.work)
  expect([disk.work, disk.at('started')].map(existsSync)).toEqual([false, false])
})

test('if the home folder is open to agents, the person’s programs and the links to their documents are still theirs', () => {
  const disk = createChatDisk()
  disk.set({ folders: [rule(disk.home, 'allow')] })
  for (const name of ['Documents', 'Other']) symlinkSync(disk.root, disk.at(name))
  const judge = () => [agentsMayWrite(disk.at('.local/bin')), ...['Documents', 'Other'].map((name) => mayBeAgentsLink(disk.at(name)))]
  expect(judge()).toEqual([false, false, true])
})

test('with “Use folders without asking”, programs are found where a version manager that was just installed has them', () => {
  const disk = createChatDisk({ dangerouslyAllowEveryFolder: true })
  const shims = disk.at('.local/share/mise/shims')
  expect(agentsMayWrite(shims)).toBe(true)
  vi.stubEnv('PATH', [shims, process.env['PATH']].join(':'))
  expect(agentsMayWrite(shims)).toBe(false)
})

test('before a workspace is open, the person’s own programs are found, and none in the work folders of chats', () => {
  const { at, work } = createChatDisk()
  setWorkspaceConfig(undefined)
  expect([at('bin'), at('.local/bin'), path.join(work, 'bin')].map(agentsMayWrite)).toEqual([false, false, true])
})
