/*
 * Checks that work given to `createUnfinishedActs` is finished before the app ends, and that a
 * disk without an answer can't hold up that end. The first test goes through the real delete and
 * undo procedures with 60 files. The others use the registry alone, with a fake `look` and waits
 * of 5 ms.
 */
import { readdirSync } from 'node:fs'
import { setImmediate as callsArrive } from 'node:timers/promises'
import { call } from '@orpc/server'
import { expect, test } from 'vitest'
import type { ProcedureContext } from '../../base/procedures.ts'
import type { Disk } from '../disk/disk.ts'
import { createTestActions, fillFolder, temporaryFolder } from './file-actions.fixture.ts'
import { createFileActionProcedures } from './procedures.ts'
import { createUnfinishedActs } from './unfinished-acts.ts'

const context = {} as ProcedureContext

test('an app that ends first deletes, and brings back, everything that it was asked to', async () => {
  const { services } = createTestActions()
  const files = createFileActionProcedures(services)
  const names = Array.from({ length: 60 }, (_, number) => `${number}.txt`)
  const folder = temporaryFolder()
  const at = fillFolder(folder, ...names)
  const trashed = names.map((name) => call(files.trash, { act: 'one', path: at(name) }, { context }))
  // The calls must have reached `add` by now, because `finish` returns at once while nothing is
  // registered.
  await callsArrive()
  await services.unfinished.finish()
  expect(readdirSync(folder)).toEqual([])
  await Promise.all(trashed)
  const undone = call(files.undo, undefined, { context })
  await callsArrive()
  await services.unfinished.finish()
  expect(readdirSync(folder)).toHaveLength(names.length)
  await undone
})

test('slow work is waited for as long as its disk answers', async () => {
  let looks = 0
  const slow = Promise.withResolvers<void>()
  const look = (async () => {
    // Each round of `finish` in which nothing ends asks the disk again. The work ends only at the
    // third look, so giving up after one or two quiet rounds would fail here.
    if (++looks === 3) slow.resolve()
  }) as unknown as Disk['look']
  const unfinished = createUnfinishedActs({ look, end() {} }, { lookAfterMs: 5 })
  let isDone = false
  void unfinished.add(slow.promise, ['/disk/a']).then(() => (isDone = true))
  await unfinished.finish()
  expect([isDone, looks]).toEqual([true, 3])
})

test.each([
  ['is found silent', () => Promise.reject(Object.assign(new Error('There was no answer in time'), { code: 'ETIMEDOUT' }))],
  ['never answers', () => new Promise(() => {})],
])('a disk that %s doesn’t keep the app from ending', async (_, look) => {
  const unfinished = createUnfinishedActs({ look: look as Disk['look'], end() {} }, { lookAfterMs: 5, answersWithinMs: 5 })
  // This work never settles, so only the failed or overdue look can end the loop in `finish`.
  void unfinished.add(new Promise(() => {}), ['/disk/a'])
  await expect(unfinished.finish()).resolves.toBeUndefined()
})
