import { existsSync, mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, test } from 'vitest'
import { createPlacingNotes } from './placing-notes.ts'

test('what the end of the app cuts off is asked about before, and told once after it, with what is missing', () => {
  const folder = path.join(mkdtempSync(path.join(tmpdir(), 'placing-')), 'notes')
  const notes = createPlacingNotes(() => folder)
  const job = { op: 'copy' as const, folder: '/disk/Backup', paths: ['/home/Photos', '/home/Letters'] }
  notes.begin(job).end()
  expect([readdirSync(folder), notes.holds({ kind: 'app' })]).toEqual([[], []])

  notes.begin(job).placed('/home/Photos')
  expect(notes.holds({ kind: 'app' }).map(({ name }) => name)).toEqual(['Letters'])
  // This process is still working on it.
  expect(notes.takeCutOff()).toEqual([])
  const [file] = readdirSync(folder).map((name) => path.join(folder, name))
  const [first, ...rest] = readFileSync(file, 'utf8').split('\n')
  writeFileSync(file, [JSON.stringify({ ...(JSON.parse(first) as object), process: 'ended' }), ...rest].join('\n'))
  expect(notes.takeCutOff()).toEqual([{ op: 'copy', folder: '/disk/Backup', placed: ['/home/Photos'], missing: ['/home/Letters'] }])
  expect([existsSync(file), notes.takeCutOff()]).toEqual([false, []])
})

test('a note that a power cut has spoilt doesn’t hide the others', () => {
  const folder = mkdtempSync(path.join(tmpdir(), 'placing-'))
  const job = { op: 'copy', folder: '/disk/Backup', paths: ['/home/Photos'], process: 'ended' }
  writeFileSync(path.join(folder, '1.jsonl'), '\0\0\0\n')
  writeFileSync(path.join(folder, '2.jsonl'), `${JSON.stringify(job)}\n\0\0\n`)
  expect(createPlacingNotes(() => folder).takeCutOff()).toMatchObject([{ missing: ['/home/Photos'] }])
  expect(readdirSync(folder)).toEqual([])
})
