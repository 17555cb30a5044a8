/*
 * Searches temporary folders of empty files, since names alone decide what is found.
 */
import { writeFileSync } from 'node:fs'
import path from 'node:path'
import { newFolder } from '@tesselwick/workspace/lib/records/chat-records.fixture.ts'
import { expect, test } from 'vitest'
import { furtherProgramsOn } from './further-programs.ts'

test('agents are told about useful programs that only some computers have', async () => {
  const [one, other] = [newFolder(), newFolder()]
  for (const file of [path.join(one, 'ls'), path.join(one, 'pandoc'), path.join(other, 'Tesseract.EXE')]) writeFileSync(file, '')
  const told = (...folders: string[]) => furtherProgramsOn(folders.join(path.delimiter))
  // `ls` isn't on the list, and the missing and relative folders add nothing without failing the
  // search.
  expect(await told(one, '/not/there', other, 'relative')).toBe('`pandoc`, `tesseract`')
  expect(await told(newFolder())).toBe('')
})
