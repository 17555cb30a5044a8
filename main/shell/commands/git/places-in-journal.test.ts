/*
 * Checks how `repositoriesToldIn` turns journal lines into repository tops and a missed flag. Each
 * test writes changes with `noteChange`, then reads from a byte position; passing the `end` of one
 * read to the next yields just what was noted since.
 */
import { appendFileSync } from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { fileOf, forgetJournal, journalLength, noteChange, type What } from '../../changes/journal.ts'
import { createChatDisk } from '../../file-system/chat-disk.fixture.ts'
import { repositoriesToldIn } from './places-in-journal.ts'

test('a journal tells at once in which repositories programs have written, wherever these are', async () => {
  createChatDisk()
  const note = (...changes: What[]) => changes.forEach((what) => noteChange('a-journal', 'a-call', what))
  note({ made: '/code/before/.git' })
  // What was noted before this position must stay out of the result, so `/code/before` isn't among
  // the tops.
  const from = journalLength('a-journal')
  note(
    { made: '/code/node_modules/x/.git' },
    { made: '/code/node_modules/x/.git/config', isFile: true },
    { made: '/code/plain.txt', isFile: true },
    { made: '/code/bare/HEAD', isFile: true },
    { moved: '/code/b', to: '/code/a/.git/config', id: '1' },
  )
  const told = await repositoriesToldIn('a-journal', from)
  expect(told).toMatchObject({ made: ['/code/node_modules/x'], isMissed: false })
  expect(told.tops.toSorted()).toEqual(['/code/a', '/code/bare', '/code/node_modules/x'])
  // A moved folder names no repository by its path, but could contain some, hence no tops and
  // `isMissed`.
  note({ moved: '/code/a', to: path.join('/code/b'), id: '1', isFolder: true })
  expect(await repositoriesToldIn('a-journal', told.end)).toMatchObject({ tops: [], isMissed: true })
  note({ missed: 'something' })
  // One byte before the end, the text of the last entry is already behind, so its `missed` isn't
  // seen.
  expect(await repositoriesToldIn('a-journal', journalLength('a-journal') - 1)).toMatchObject({ isMissed: false })
  expect(await repositoriesToldIn('a-journal', told.end)).toMatchObject({ isMissed: true })
})

test('a line that was cut off counts as missed, and a journal that begins anew is read from its start', async () => {
  createChatDisk()
  noteChange('a-journal', 'a-call', { made: '/code/a/.git' })
  // Without its closing brace the line still looks like one about git, but can't be parsed.
  appendFileSync(fileOf('a-journal'), '{"made":"/code/b/.git"\n')
  const told = await repositoriesToldIn('a-journal', 0)
  expect(told).toMatchObject({ tops: ['/code/a'], isMissed: true })
  await forgetJournal('a-journal')
  noteChange('a-journal', 'a-call', { made: '/code/c/.git' })
  // The new journal is shorter than `told.end`, so reading starts at 0.
  expect(await repositoriesToldIn('a-journal', told.end)).toMatchObject({ tops: ['/code/c'], isMissed: false })
})
