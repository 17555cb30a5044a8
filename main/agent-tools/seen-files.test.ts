import path from 'node:path'
import { expect, test } from 'vitest'
import { announcePersonsFile } from '../base/files/persons-files.ts'
import { createChatDisk, SESSION } from '../shell/file-system/chat-disk.fixture.ts'
import { callTool } from './model-tools/call-tool.fixture.ts'
import { EditFile } from './model-tools/edit-file/edit-file.ts'
import { ReadFile } from './model-tools/read-file/read-file.ts'
import { WriteFile } from './model-tools/write-file.ts'
import { commandTouched, wordsNotKept } from './seen-files.ts'

function createNotes(text: string) {
  const disk = createChatDisk()
  const file = path.join(disk.work, 'notes.md')
  const write = (content: string) => callTool(WriteFile, { filePath: 'notes.md', content })
  /** Somebody else saves the file in the app. */
  const save = (content: string) => {
    disk.write(file, content)
    announcePersonsFile({ at: file, saved: { bytes: Buffer.from(content), was: undefined } })
  }
  disk.write(file, text)
  return { file, now: () => disk.read(file), read: () => callTool(ReadFile, { filePath: 'notes.md' }), save, write }
}

test.each(['read', 'written', 'edited'])('a file that somebody else changed after it was %s is not overwritten', async (how) => {
  const notes = createNotes('one\ntwo\n')
  if (how === 'read') await notes.read()
  if (how === 'written') await notes.write('one\ntwo\n')
  if (how === 'edited') await callTool(EditFile, { filePath: 'notes.md', oldString: 'two', newString: 'two 2' })
  notes.save(`${notes.now()}Ann’s own sentence.\n`)
  const kept = notes.now()

  expect(await notes.write('mine\n')).toEqual({ error: expect.stringContaining('\n+Ann’s own sentence.') })
  expect(notes.now()).toBe(kept)
  // The agent has been told of the lines, so it can write around them.
  expect(await notes.write('mine\nAnn’s own sentence.\n')).toMatchObject({ output: { isNewFile: false } })
})

test('an edit beside somebody else’s change does not count as having read it', async () => {
  const notes = createNotes('one\ntwo\n')
  await notes.read()
  notes.save('one\ntwo\nAnn’s\n')
  expect(await callTool(EditFile, { filePath: 'notes.md', oldString: 'one', newString: '1' })).toHaveProperty('output')
  expect(await notes.write('mine\n')).toEqual({ error: expect.stringContaining('+Ann’s') })
  expect(notes.now()).toBe('1\ntwo\nAnn’s\n')
})

test('a file that was never read, or that only the session’s own commands changed, is overwritten', async () => {
  const notes = createNotes('one\n')
  expect(await notes.write('two\n')).toHaveProperty('output')
  const startedAt = Date.now()
  const touch = (change: 'changed' | 'read') =>
    commandTouched(SESSION, { mayRead: () => true, startedAt, touches: [{ change, path: notes.file, via: 'disk' }] })
  notes.save('three\n')
  await touch('changed')
  expect(await notes.write('mine\n')).toHaveProperty('error')
  expect(await notes.write('four\n')).toHaveProperty('output')
})

test('the agent hears once which of its words the person’s editor did not keep', async () => {
  const notes = createNotes('# Tour\n\nWe leave at nine.\n')
  await notes.read()
  await notes.write('# Tour\n\nWe leave at ten, by bus.\n\n- Bring water\n')
  expect(wordsNotKept(SESSION)).toBeUndefined()
  notes.save('# Tour\n\nWe leave at nine, from the church.\n\n* Bring water\n')
  const notKept = wordsNotKept(SESSION)
  expect(notKept?.text).toContain('./notes.md:\n> We leave at ten, by bus.\n')
  expect(notKept?.text).not.toContain('water')
  notKept?.told()
  expect(wordsNotKept(SESSION)).toBeUndefined()
})
