import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, test } from 'vitest'
import { entriesBelow } from './entries-below.ts'

test('a folder that disappears while its neighbours are listed hides none of them', async () => {
  const folder = mkdtempSync(path.join(tmpdir(), 'entries-'))
  const passing = Array.from({ length: 400 }, (_, index) => path.join(folder, `passing-${index}`))
  for (const each of [...passing, path.join(folder, 'stays/in')]) mkdirSync(each, { recursive: true })
  writeFileSync(path.join(folder, 'stays/in/file'), '')
  const removing = (async () => {
    for (const each of passing.toReversed()) await rm(each, { recursive: true })
  })()
  const found = await entriesBelow(folder)
  expect(found.flatMap((entry) => (entry.isFile() ? path.relative(folder, path.join(entry.parentPath, entry.name)) : []))).toEqual([
    'stays/in/file',
  ])
  await removing
})
