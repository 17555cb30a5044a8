import { mkdirSync, readdirSync, symlinkSync } from 'node:fs'
import { expect, test } from 'vitest'
import { createTesselwickCommand } from '../agent-tools/command-program/tesselwick-command.ts'
import { programCommands } from '../agent-tools/command-program/program-commands.ts'
import { withTurnContext } from '../base/turns/call-context.ts'
import { getWorkspaceConfig, setWorkspaceConfig } from '../base/workspace-config.ts'
import type { ShellCommandContext } from '../shell/contracts.ts'
import { CHAT, createChatDisk, SESSION } from '../shell/file-system/chat-disk.fixture.ts'
import { shellFs } from '../shell/file-system/shell-fs.ts'
import { memoryCapabilities } from '../memories/memory-commands.ts'
import { createProjectNow } from './projects/change-projects.ts'
import { projectCapabilities } from './projects/project-commands.ts'
import { consumeSetupChanges } from '../base/turns/setup-changes.ts'

const turn = { chatId: CHAT, sessionId: SESSION }

async function openCommands(role: 'chat' | 'task' = 'chat') {
  const disk = createChatDisk()
  setWorkspaceConfig({ ...getWorkspaceConfig(), deviceId: 'dev_01JZZZZZZZZZZZZZZZZZZZZZZZ' })
  mkdirSync(disk.at('Tesselwick/.tesselwick'), { recursive: true })
  const layout = await disk.layout()
  const { fs } = await shellFs(layout)
  const scope = { ...turn, layout, role } as const
  const program = createTesselwickCommand(programCommands(scope, [...memoryCapabilities, ...projectCapabilities]))
  const context: Partial<ShellCommandContext> = { fs, cwd: layout.chat.shellRoot, env: new Map() }
  const run = async (words: string, stdin = '') => {
    const said = { ...context, stdin: Buffer.from(stdin) } as ShellCommandContext
    const { stderr, stdout } = await withTurnContext(turn, () => program.execute(words.split(' '), said))
    return (stdout || stderr).trim()
  }
  return { disk, run }
}

test('a memory can be saved, corrected, listed and shown, and never contains a secret', async () => {
  const { disk, run } = await openCommands()
  expect(await run('memory save tea', 'Loves **tea**\nwithout milk')).toBe('Saved "tea": Loves **tea**')
  expect(await run('memory save tea', 'Loves coffee')).toBe('Replaced "tea": Loves coffee')
  expect(await run('memory save ../x', 'x')).toContain('"../x" is not a name a memory can have. Memory name can\'t contain')
  expect(await run('memory save key', ' ')).toContain('save: the memory is required, on stdin through a quoted heredoc.')
  expect(await run('memory save key', 'The key is sk-ant-api03-abcDEF1234567890abcDEF1234567890abcDEF1234567890')).toContain(
    'it has a secret in it',
  )
  expect(await run('memory list')).toMatch(/^\d{4}-\d\d-\d\d {2}tea: Loves coffee$/)
  expect(await run('memory show tea')).toBe('Loves coffee')
  expect(await run('memory show milk')).toContain('nothing is remembered under "milk"')
  expect(readdirSync(disk.at('Tesselwick/Memory'))).toEqual(['tea.md'])
  expect(await consumeSetupChanges(turn, () => true)).toMatchObject([{ change: 'added', memory: { before: null, after: 'Loves coffee' } }])
})

test('if a link replaces the folder, no memory overwrites the person’s own notes', async () => {
  const { disk, run } = await openCommands()
  const diary = disk.write(disk.at('Documents/diary.md'), 'Mine')
  symlinkSync(disk.at('Documents'), disk.at('Tesselwick/Memory'))
  expect(await run('memory show diary')).toContain('nothing is remembered')
  expect(await run('memory save diary', 'x')).toContain("needs the person's yes first")
  expect(disk.read(diary)).toBe('Mine')
})

test('a task can only read memories', async () => {
  const { run } = await openCommands('task')
  expect(await run('memory save tea', 'x')).toContain('only reads memory')
  expect(await run('memory list')).toBe('Nothing is remembered yet.')
})

test('a project can be removed and restored by its name, and the turn reports the final state', async () => {
  const { run } = await openCommands()
  createProjectNow({ name: 'Spring tour', about: 'Where to' })
  expect(await run('projects')).toBe('Spring tour: Where to')
  expect(await run('projects retire spring')).toContain('no project named "spring". The projects are "Spring tour".')
  expect(await run('projects retire spring-tour')).toBe('Changed Spring tour: retired.')
  expect(await run('projects retire spring-tour')).toBe('Spring tour already was that; nothing changed.')
  expect(await run('projects list')).toBe('Spring tour: Where to  (retired)')
  expect(await run('projects restore spring-tour')).toBe('Changed Spring tour: back in use.')
  const [change] = await consumeSetupChanges(turn, () => true)
  expect(change).not.toHaveProperty('fields')
})
