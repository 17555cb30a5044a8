import { execFileSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, truncateSync, utimesSync, writeFileSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { call } from '@orpc/server'
import { NoTrashError } from '@tesselwick/shared/no-trash.ts'
import { newDeviceId } from '@tesselwick/workspace/lib/ids/device-id.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { afterEach, beforeEach, expect, test } from 'vitest'
import type { ProcedureContext } from '../base/procedures.ts'
import { publisher } from '../base/publisher.ts'
import { getWorkspaceConfig, setWorkspaceConfig, type WorkspaceConfig } from '../base/workspace-config.ts'
import { trashIn } from '../files/actions/trash/system-trash.fixture.ts'
import { memories } from '../projects/procedures.ts'
import { undoMemoryChanges } from '../agent/turn-changes/undo-setup-changes.ts'
import { moveMemoryFrontMatterToStore } from './earlier-memories.ts'
import { forgetMemories, listMemories, memoryNamed, putMemory, saveMemory } from './memories.ts'
import { listMemorySources } from './memory-sources.ts'
import { MEMORY_TEXT_MAX } from './memory.ts'

let root: string
let dir: string
const device = newDeviceId()

beforeEach(() => {
  root = mkdtempSync(path.join(os.tmpdir(), 'memories-'))
  dir = path.join(root, 'Memory')
  mkdirSync(path.join(root, '.tesselwick'))
  mkdirSync(dir)
  const userDataDir = path.join(root, 'user-data')
  setWorkspaceConfig({ deviceId: device, rootDir: root, trashItem: trashIn(root), userDataDir } as unknown as WorkspaceConfig)
})
afterEach(() => {
  setWorkspaceConfig(undefined)
  rmSync(root, { recursive: true, force: true })
})

const put = (name: string, text: string) => writeFileSync(path.join(dir, name), text)
const read = (name: string) => readFileSync(path.join(dir, name), 'utf8')

test('memories are the person’s files, with the date on which they were saved', async () => {
  saveMemory(dir, { name: 'Coffee', text: ' Black. ', chat: 'a-chat' as ChatId })
  put('Anna’s birthday.md', 'In May')
  utimesSync(path.join(dir, 'Anna’s birthday.md'), 1000, 1000)
  put('empty.md', '---\nx: 1\n---\n')
  put('.hidden.md', 'x')
  put('notes.txt', 'x')
  mkdirSync(path.join(dir, 'folder.md'))
  expect(await listMemories(dir)).toMatchObject([
    { name: 'Coffee', text: 'Black.', chat: 'a-chat' },
    { name: 'Anna’s birthday', text: 'In May', at: 1_000_000 },
  ])
  put('Coffee.md', '---\nmine: 1.10\n---\nBlack.')
  expect(saveMemory(dir, { name: 'Coffee', text: 'With milk' }).replaced).toBe(true)
  expect(read('Coffee.md')).toBe('---\nmine: 1.10\n---\n\nWith milk\n')
})

test.each([
  ['', 'x', "Memory name can't be empty"],
  ['../Projects/X/AGENTS', 'x', "Memory name can't contain “/”"],
  ['.hidden', 'x', "can't start with a period"],
  ['a', ' ', 'A memory needs some text.'],
  ['a', 'x'.repeat(MEMORY_TEXT_MAX + 1), `at most ${MEMORY_TEXT_MAX} characters; this one is ${MEMORY_TEXT_MAX + 1}`],
])('the memory %j is refused and nothing is written', (name, text, why) => {
  expect(() => saveMemory(dir, { name, text })).toThrow(why)
  expect(readdirSync(dir)).toEqual([])
})

test('names that differ only in case are one memory on every disk, which keeps its own name', async () => {
  put('Family.md', 'Anna and Ben')
  expect(saveMemory(dir, { name: 'family', text: 'Anna, Ben and Mia' })).toMatchObject({ memory: { name: 'Family' }, replaced: true })
  expect(readdirSync(dir)).toEqual(['Family.md'])
  expect(await memoryNamed(dir, 'FAMILY')).toMatchObject({ name: 'Family', text: 'Anna, Ben and Mia' })
  expect(await forgetMemories(dir, ['Family', 'family'])).toHaveLength(1)
})

test('a visible list follows what the person writes into the folder', async () => {
  rmSync(dir, { recursive: true })
  const closing = new AbortController()
  const lists = await call(memories.live.list, undefined, { context: {} as ProcedureContext, signal: closing.signal })
  expect((await lists.next()).value).toEqual({ dir, memories: [] })
  mkdirSync(dir)
  put('Coffee.md', 'Black.')
  expect((await lists.next()).value).toMatchObject({ memories: [{ name: 'Coffee', text: 'Black.' }] })
  put('Diary.md', 'Today. '.repeat(1000))
  const cut = expect.objectContaining({ name: 'Diary', text: expect.stringMatching(/^Today\..*…$/) })
  expect((await lists.next()).value).toMatchObject({ memories: expect.arrayContaining([cut]) })
  closing.abort()
})

test('deleting a memory never affects other folders, and is reported once', async () => {
  writeFileSync(path.join(root, 'AGENTS.md'), 'mine')
  for (const name of ['a', 'b', 'c']) saveMemory(dir, { name, text: name })
  let told = 0
  const stop = publisher.subscribe('memory.changed', () => {
    told++
  })
  expect(await forgetMemories(dir, ['../AGENTS', 'd'])).toEqual([])
  expect((await forgetMemories(dir, ['a', 'b', 'a', 'd'])).map(({ text }) => text)).toEqual(['a', 'b'])
  stop()
  expect(told).toBe(1)
  expect(readdirSync(root)).toContain('AGENTS.md')
  expect(readdirSync(dir)).toEqual(['c.md'])
})

test('a memory stays while another program locks the file that would record its deletion', async () => {
  saveMemory(dir, { name: 'tea', text: 'Likes tea' })
  const records = path.join(root, '.tesselwick/devices', device, 'memories.jsonl')
  rmSync(records)
  mkdirSync(records)
  await expect(forgetMemories(dir, ['tea'])).rejects.toThrow('EISDIR')
  expect(readdirSync(dir)).toEqual(['tea.md'])
})

test('a forgotten memory that has left the trash is named, and without a trash it stays until the person agrees', async () => {
  for (const name of ['tea', 'coffee']) put(`${name}.md`, name)
  const context = {} as ProcedureContext
  const [tea] = await call(memories.forget, { names: ['tea'] }, { context })
  rmSync(path.join(root, 'data-home'), { recursive: true })
  await expect(call(memories.putBack, { memories: [tea] }, { context })).rejects.toThrow('no longer in the Trash')
  const trashItem = () => Promise.reject(new NoTrashError('the disk it is on has no trash'))
  setWorkspaceConfig(Object.assign({}, getWorkspaceConfig(), { trashItem }))
  await expect(call(memories.forget, { names: ['coffee'] }, { context })).rejects.toMatchObject({ code: 'NO_TRASH' })
  expect(readdirSync(dir)).toEqual(['coffee.md'])
  await call(memories.forget, { names: ['coffee'], forGood: true }, { context })
  expect(readdirSync(dir)).toEqual([])
})

test('a deleted memory is restored unchanged, whatever its file is called, and never replaces another', async () => {
  const files = {
    'Trailing .md': 'one',
    'What? \u202e*.md': '---\ntags: [a, b]\n---\n\nTwo\n\nlines\n',
    [`${'long'.repeat(40)}.md`]: 'three',
  }
  Object.entries(files).forEach(([name, text]) => put(name, text))
  const context = {} as ProcedureContext
  const names = (await listMemories(dir)).map(({ name }) => name)
  const forgotten = await call(memories.forget, { names }, { context })
  expect(readdirSync(dir)).toEqual([])
  put('Trailing.md', 'mine')
  await call(memories.putBack, { memories: forgotten }, { context })
  expect(Object.fromEntries(readdirSync(dir).map((name) => [name, read(name)]))).toEqual({ ...files, 'Trailing.md': 'mine' })
  put('Trailing .md', 'newer')
  await call(memories.putBack, { memories: forgotten }, { context })
  expect(read('Trailing .md')).toBe('newer')
  for (const name of ['../AGENTS', '.hidden', 'a/b']) {
    await expect(call(memories.putBack, { memories: [{ ...forgotten[0], name }] }, { context })).rejects.toThrow(
      'No memory can have the name',
    )
  }
  expect(readdirSync(root)).not.toContain('AGENTS.md')
})

test('a large file in the folder is not a memory, and is never overwritten', async () => {
  put('export.md', 'x'.repeat(1024 ** 2 + 1))
  put('diary.md', 'x'.repeat(100_000))
  expect((await listMemories(dir)).map(({ name }) => name)).toEqual(['diary'])
  expect(() => saveMemory(dir, { name: 'export', text: 'Likes tea' })).toThrow('Choose another name')
  expect(await forgetMemories(dir, ['export'])).toEqual([])
  expect(read('export.md')).toHaveLength(1024 ** 2 + 1)
})

test('a turn’s changes to memories can be undone, however long the text was, unless they were changed since', async () => {
  const long = 'x'.repeat(MEMORY_TEXT_MAX * 2)
  putMemory(dir, { name: 'long', text: 'short' })
  saveMemory(dir, { name: 'new', text: 'new' })
  saveMemory(dir, { name: 'edited', text: 'by the person' })
  const changes = [
    { name: 'long', before: long, after: 'short' },
    { name: 'new', before: null, after: 'new' },
    { name: 'edited', before: 'old', after: 'by the agent' },
    { name: 'gone', before: 'back', after: null },
  ]
  expect(await undoMemoryChanges(changes)).toEqual({ undone: 3, skipped: 1 })
  expect(readdirSync(dir).toSorted()).toEqual(['edited.md', 'gone.md', 'long.md'])
  expect(read('long.md')).toBe(`${long}\n`)
})

test('a memory is restored to its own file, whatever its name', async () => {
  const names = ['What? *', 'Trailing ', 'Mu\u0308ller']
  for (const name of names) put(`${name}.md`, 'by the agent')
  const changes = names.map((name) => ({ name: name.normalize('NFC'), before: 'by the person', after: 'by the agent' }))
  expect(await undoMemoryChanges(changes)).toEqual({ undone: 3, skipped: 0 })
  expect(saveMemory(dir, { name: 'M\u00fcller', text: 'corrected' }).replaced).toBe(true)
  expect(readdirSync(dir).toSorted()).toEqual(names.map((name) => `${name}.md`).toSorted())
  expect(names.map((name) => read(`${name}.md`))).toEqual(['by the person\n', 'by the person\n', 'corrected\n'])
})

test('front matter of older builds moves into the store once', async () => {
  const chats = path.join(root, '.tesselwick', 'chats', 'old-chat')
  mkdirSync(chats, { recursive: true })
  writeFileSync(path.join(chats, 'ses_01.dev_1.jsonl'), '')
  put('a.md', '---\nchat: old-chat\nupdated: 2026-01-02T03:04:05Z\n---\nText')
  put('b.md', '---\nsession: ses_01\n---\nText')
  put('empty.md', '---\ncreated: 2026-01-02T03:04:05Z\n---\n')
  expect(moveMemoryFrontMatterToStore(root, device)).toEqual({
    done: ['a', 'b', 'empty'].map((name) => `took ${name}.md's front matter into the memory store`),
    left: [],
  })
  expect(readdirSync(dir)).toEqual(['a.md', 'b.md'])
  expect(read('a.md')).toBe('Text\n')
  expect(await listMemories(dir)).toEqual(
    expect.arrayContaining([
      expect.objectContaining({ name: 'a', chat: 'old-chat', at: Date.UTC(2026, 0, 2, 3, 4, 5) }),
      expect.objectContaining({ name: 'b', chat: 'old-chat' }),
    ]),
  )
  expect(moveMemoryFrontMatterToStore(root, device).done).toEqual([])
})

test('notes of the person and other programs keep their front matter', () => {
  const notes = {
    'Anna.md': '---\ncreated: 2026-01-02T03:04:05Z\nphone: 0123 456\n---\n',
    'Bert.md': '---\n# 0123 789\ncreated: 2026-01-02T03:04:05Z\n---\n',
    'diary.md': '---\ncreated: 2024-05-01\nupdated: 2024-05-02 10:30\n---\nText',
    'invalid.md': '---\nphone: [1\n---\n',
    'of a chat.md': '---\nchat: old-chat\nupdated: 2026-01-02T03:04:05Z\nmine: yes\n---\nText',
  }
  for (const [name, text] of Object.entries(notes)) put(name, text)
  expect(moveMemoryFrontMatterToStore(root, device)).toEqual({ done: [], left: [] })
  expect(Object.fromEntries(readdirSync(dir).map((name) => [name, read(name)]))).toEqual(notes)
  saveMemory(dir, { name: 'diary', text: 'New' })
  expect(read('diary.md')).toBe('---\ncreated: 2024-05-01\nupdated: 2024-05-02 10:30\n---\n\nNew\n')
})

test('a memory keeps its letters, whatever its encoding', () => {
  const text = '---\nsession: ses_01\n---\nÜbe täglich'
  writeFileSync(path.join(dir, 'latin.md'), text, 'latin1')
  writeFileSync(path.join(dir, 'wide.md'), `\uFEFF${text}`, 'utf16le')
  expect(moveMemoryFrontMatterToStore(root, device)).toMatchObject({
    done: [expect.stringContaining('wide.md')],
    left: [{ where: path.join(dir, 'latin.md'), error: expect.objectContaining({ message: expect.stringContaining('UTF-8') }) }],
  })
  expect(readFileSync(path.join(dir, 'latin.md'), 'latin1')).toBe(text)
  expect(readFileSync(path.join(dir, 'wide.md'), 'utf16le')).toBe('\uFEFFÜbe täglich\n')
})

test('a huge file or a pipe among the memories holds up nobody', async () => {
  put('a.md', 'Text')
  put('huge.md', '')
  truncateSync(path.join(dir, 'huge.md'), 500_000_000)
  execFileSync('mkfifo', [path.join(dir, 'pipe.md')])
  expect(moveMemoryFrontMatterToStore(root, device)).toEqual({ done: [], left: [] })
  expect(await listMemories(dir)).toMatchObject([{ name: 'a' }])
})

test('a memory whose chat has not been converted yet waits for it, and then names it', async () => {
  put('a.md', '---\nsession: ses_01\n---\nText')
  expect(moveMemoryFrontMatterToStore(root, device, { hasChatsToCome: true })).toEqual({ done: [], left: [] })
  expect(await listMemories(dir)).toMatchObject([{ name: 'a', text: 'Text' }])
  const chat = path.join(root, '.tesselwick', 'chats', 'old-chat')
  mkdirSync(chat, { recursive: true })
  writeFileSync(path.join(chat, 'ses_01.dev_1.jsonl'), '')
  moveMemoryFrontMatterToStore(root, device)
  expect(await listMemories(dir)).toMatchObject([{ name: 'a', chat: 'old-chat' }])
})

test('memories of other programs are found by their files', async () => {
  mkdirSync(path.join(root, '.codex', 'memories'), { recursive: true })
  mkdirSync(path.join(root, '.claude', 'projects', 'x', 'memory'), { recursive: true })
  expect(await listMemorySources(root)).toEqual([])
  writeFileSync(path.join(root, '.codex', 'memories', 'a.md'), '')
  expect(await listMemorySources(root)).toMatchObject([{ home: '~/.codex', name: 'Codex' }])
})
