import { existsSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { call } from '@orpc/server'
import { expect, onTestFinished, test } from 'vitest'
import type { ProcedureContext } from '../../base/procedures.ts'
import { createTestActions, fillFolder, temporaryFolder } from './file-actions.fixture.ts'
import { followMoves } from '../../base/files/moves.ts'
import { createFileActionProcedures } from './procedures.ts'

const context = {} as ProcedureContext

test('a window places and undoes, and errors arrive as codes and sentences', async () => {
  const { home, services } = createTestActions()
  const files = createFileActionProcedures(services)
  const at = fillFolder(temporaryFolder(), 'a.txt', 'to/a.txt')
  const moves: string[][] = []
  const stop = followMoves({ after: ({ from, to }) => moves.push([from, to].map((one) => path.relative(at(''), one))) })
  const asked = { folder: at('to'), paths: [at('a.txt')] }
  expect(await call(files.clashes, { op: 'move', ...asked }, { context })).toMatchObject([{ path: at('a.txt'), replaceable: true }])
  // The person isn't asked about something that can't be done anyway.
  const intoItself = call(files.clashes, { op: 'move', ...asked, paths: [at('a.txt'), at('to')] }, { context })
  await expect(intoItself).rejects.toMatchObject({ code: 'CANNOT_PLACE', message: '“to” can’t be moved into itself.' })
  await expect(call(files.moveInto, asked, { context })).rejects.toMatchObject({
    code: 'CANNOT_PLACE',
    message: 'Something named “a.txt” is already there.',
  })
  const moved = await call(files.moveInto, { ...asked, resolutions: { [at('a.txt')]: 'keep-both' } }, { context })
  expect(moved).toEqual({
    placed: [{ from: at('a.txt'), how: 'moved', path: at('to/a (2).txt'), replaced: false }],
    skipped: [],
    trashed: [],
    failure: null,
    formerProjects: [],
    stayed: null,
    withoutTrash: [],
    protection: null,
    journalId: expect.any(String) as string,
  })
  const undone = await call(files.undo, { journalId: moved.journalId! }, { context })
  expect(undone).toEqual({
    kind: 'move',
    journalId: moved.journalId,
    journalIds: [moved.journalId],
    gone: [],
    path: at('a.txt'),
    paths: [at('a.txt')],
    isFolder: false,
  })
  expect(moves).toEqual([
    ['a.txt', 'to/a (2).txt'],
    ['to/a (2).txt', 'a.txt'],
  ])
  stop()
  await expect(call(files.undo, undefined, { context })).rejects.toMatchObject({
    code: 'NOTHING_TO_UNDO',
    message: 'There is nothing to undo',
  })
  await expect(call(files.trash, { path: home }, { context })).rejects.toMatchObject({ code: 'PROTECTED' })
  await expect(call(files.trash, { path: at('gone') }, { context })).rejects.toMatchObject({ message: '“gone” is no longer there.' })
  const tooLong = call(files.trash, { path: at('x'.repeat(300)) }, { context })
  await expect(tooLong).rejects.toMatchObject({ code: 'FILE_SYSTEM_ERROR', message: 'Its name is too long for the disk.' })
  const intoFile = call(files.copyInto, { ...asked, folder: at('to/a.txt') }, { context })
  await expect(intoFile).rejects.toMatchObject({ message: '“a.txt” is not a folder.' })
})

test('those who follow moves learn of everything that arrives in a folder, also by Undo', async () => {
  const { services } = createTestActions()
  const files = createFileActionProcedures(services)
  const at = fillFolder(temporaryFolder(), 'a.txt', 'b.txt', 'to/a.txt')
  const arrived: string[] = []
  const end = followMoves({
    after: ({ kind, to }) => ['moved', 'restored'].includes(kind) && arrived.push(path.relative(at(''), to)),
  })
  onTestFinished(end)
  const asked = { folder: at('to'), paths: [at('a.txt')], resolutions: { [at('a.txt')]: 'replace' as const } }
  const acts = [
    () => call(files.trash, { path: at('b.txt') }, { context }),
    () => call(files.undo, undefined, { context }),
    () => call(files.rename, { path: at('b.txt'), name: 'c.txt' }, { context }),
    () => call(files.undo, undefined, { context }),
    () => call(files.duplicate, { path: at('b.txt') }, { context }),
    () => call(files.copyInto, asked, { context }),
    () => call(files.moveInto, { ...asked, paths: [at('b.txt')] }, { context }),
    () => call(files.undo, undefined, { context }),
  ]
  for (const act of acts) await act()
  expect(arrived).toEqual(['b.txt', 'c.txt', 'b.txt', 'b (copy).txt', 'to/a.txt', 'to/b.txt', 'b.txt'])
})

test('undo by keyboard waits for the current action, and never undoes the one before it', async () => {
  const { services } = createTestActions()
  const at = fillFolder(temporaryFolder(), 'a.txt', 'b.txt', 'c.txt', 'to/')
  const slow = Promise.withResolvers<void>()
  const files = createFileActionProcedures({
    ...services,
    moveToTrash: async (thing) => {
      await slow.promise
      await services.moveToTrash(thing)
    },
  })
  await call(files.moveInto, { folder: at('to'), paths: [at('a.txt'), at('b.txt')] }, { context })
  const trashing = call(files.trash, { path: at('c.txt') }, { context })
  await expect(call(files.undo, undefined, { context })).rejects.toMatchObject({
    code: 'CANNOT_UNDO',
    message: 'Your last action is still in progress. Undo it once it’s done.',
  })
  const undone = call(files.undo, undefined, { context })
  slow.resolve()
  await trashing
  expect(await undone).toMatchObject({ kind: 'trash', paths: [at('c.txt')] })
  expect(await call(files.undo, undefined, { context })).toMatchObject({ kind: 'move', paths: [at('a.txt'), at('b.txt')] })
})

test('what one press deletes is worked on a few at a time, and one file that stays doesn’t keep the others', async () => {
  const { services } = createTestActions()
  const names = Array.from({ length: 100 }, (_, number) => `${number}.txt`)
  const folder = temporaryFolder()
  const at = fillFolder(folder, ...names)
  let [now, most] = [0, 0]
  const files = createFileActionProcedures({
    ...services,
    async moveToTrash(thing) {
      most = Math.max(most, ++now)
      await services.moveToTrash(thing).finally(() => now--)
    },
  })
  rmSync(at('40.txt'))
  const trashed = await Promise.allSettled(names.map((name) => call(files.trash, { act: 'one', path: at(name) }, { context })))
  expect([readdirSync(folder), most <= 8]).toEqual([[], true])
  expect(trashed.flatMap(({ status }, number) => (status === 'rejected' ? number : []))).toEqual([40])
})

test.each([
  ['is silent once', 1, []],
  ['stays silent', Infinity, ['The disk isn’t answering.']],
])('when a look at the disk %s, no file is left without a word', async (_, silentLooks, reasons) => {
  const { services } = createTestActions()
  const names = Array.from({ length: 40 }, (__, number) => `${number}.txt`)
  const folder = temporaryFolder()
  const at = fillFolder(folder, ...names)
  let looks = 0
  const look = ((...asked: Parameters<typeof services.disk.look>) =>
    ++looks > 10 && looks <= 10 + silentLooks
      ? Promise.reject(Object.assign(new Error('There was no answer in time'), { code: 'ETIMEDOUT' }))
      : services.disk.look(...asked)) as typeof services.disk.look
  const files = createFileActionProcedures({ ...services, disk: { ...services.disk, look } })
  const trashed = await Promise.allSettled(names.map((name) => call(files.trash, { act: 'one', path: at(name) }, { context })))
  const refused = trashed.flatMap((outcome) => (outcome.status === 'rejected' ? (outcome.reason as Error).message : []))
  expect([Array.from(new Set(refused)), refused.length]).toEqual([reasons, readdirSync(folder).length])
  // A disk that is gone isn't asked for each file.
  expect(looks).toBeLessThan(60)
  if (!refused.length) return
  const before = looks
  const undone = await Promise.allSettled(services.journal.entries().map(({ id }) => call(files.undo, { journalId: id }, { context })))
  expect(Array.from(new Set(undone.map((outcome) => outcome.status === 'rejected' && (outcome.reason as Error).message)))).toEqual(reasons)
  expect(looks - before).toBeLessThan(5)
})

test('a refusal by Windows’ ransomware protection names the programs to allow', async () => {
  const folder = temporaryFolder()
  const blocked = { folder, programs: ['C:\\Tesselwick.exe'] }
  const { services } = createTestActions({ confirmedBlock: async () => blocked })
  const files = createFileActionProcedures(services)
  writeFileSync(path.join(folder, 'New'), '')
  await expect(call(files.newFolder, { folder, name: 'New' }, { context })).rejects.toMatchObject({
    code: 'WINDOWS_PROTECTION',
    data: blocked,
  })
  expect(existsSync(path.join(folder, 'New'))).toBe(true)
})
