/*
 * Checks which of four empty files the cleanup deletes, judging by name alone.
 */
import { expect, test } from 'vitest'
import { oldFiles } from './old-files.fixture.ts'
import { removeUnfinishedWrites } from './unfinished-writes.ts'

test('unfinished files of a killed process are deleted, and those of a running one stay', () => {
  const dead = 2 ** 30
  // The third has no dot before its number and the fourth doesn't begin with `.~`, so neither
  // yields a process id.
  const names = [`.~workspace.json.${dead}.tmp`, `.~workspace.json.${process.pid}.tmp`, `.~converted-${dead}.tmp`, 'a.1.tmp']
  const { given, texts } = oldFiles(Object.fromEntries(names.map((name) => [name, ''])))
  removeUnfinishedWrites(given.rootDir)
  expect(Object.keys(texts()).toSorted()).toEqual(names.slice(1).toSorted())
})
