/*
 * Checks how moves are noted, followed and found again. Each test opens its own workspace, so its
 * notes go to a separate `own/moves.jsonl`. The followers are module state that outlives a
 * workspace, which is why each test that adds some removes them when it ends.
 */
import { mkdirSync, mkdtempSync, realpathSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { setWorkspaceConfig } from '../workspace-config.ts'
import type { WorkspaceConfig } from '../workspace-config.ts'
import { followMovedBefore, followMoves, followPlaces, hasMoved, moving, noteMovedBefore, placeNow, type Move } from './moves.ts'
import { openKeptMoves } from './moves/kept-moves.ts'
import { movedPath } from './moves/moved-path.ts'

/**
 * Only `userDataDir` is set, which is enough to give the kept moves a file.
 */
function workspace() {
  const folder = realpathSync(mkdtempSync(path.join(tmpdir(), 'moves-')))
  const at = (name: string) => path.join(folder, name)
  setWorkspaceConfig({ userDataDir: at('own') } as WorkspaceConfig)
  onTestFinished(() => {
    setWorkspaceConfig(undefined)
    rmSync(folder, { recursive: true, force: true })
  })
  const move = (from: string, to: string, kind: Move['kind'] = 'moved') =>
    moving({ from: at(from), to: at(to), kind, by: 'person' }, async () => renameSync(at(from), at(to)))
  return { at, move }
}

test('a path finds its thing after any number of moves, also after a restart, and never another thing', async () => {
  const { at, move } = workspace()
  mkdirSync(at('plans/old'), { recursive: true })
  mkdirSync(at('trash'))
  writeFileSync(at('plans/old/a.md'), 'first')
  // One millisecond early, so that it lies before the time of each move below, even one made
  // within the same millisecond.
  const before = Date.now() - 1
  await move('plans/old/a.md', 'plans/old/b.md')
  await move('plans/old', 'plans/new')
  await move('plans', 'ideas')
  const expected = at('ideas/new/b.md')
  expect(['plans/old/a.md', 'plans/old/b.md', 'plans/new/b.md', 'ideas/new/b.md'].map((one) => placeNow(at(one)))).toEqual(
    Array(4).fill(expected),
  )
  // Opening the file anew leaves out what is held in memory, as a restart would.
  expect(openKeptMoves(at('own/moves.jsonl')).trail.placesAfter(at('plans/old/a.md'), before).toArray()).toEqual([expected])
  expect(placeNow(at('never/was'))).toBe(at('never/was'))

  // Another thing takes the first name and moves on too.
  mkdirSync(at('plans/old'), { recursive: true })
  writeFileSync(at('plans/old/a.md'), 'second')
  expect(placeNow(at('plans/old/a.md'))).toBe(at('plans/old/a.md'))
  // Times are whole milliseconds, so the pause puts `since` after the three moves of the first
  // file.
  await new Promise((later) => setTimeout(later, 5))
  const since = Date.now()
  await move('plans/old/a.md', 'c.md')
  // Two files have left this name. Without a time, the last to leave counts; `since` gives the
  // second, too, and `before` the first.
  expect([placeNow(at('plans/old/a.md')), placeNow(at('plans/old/a.md'), since), placeNow(at('plans/old/a.md'), before)]).toEqual([
    at('c.md'),
    at('c.md'),
    expected,
  ])

  // The trash isn't given as a place, yet its note is needed: it joins `c.md` to `d.md` once the
  // file is restored.
  await move('c.md', 'trash/c.md', 'trashed')
  expect(placeNow(at('c.md'))).toBe(at('c.md'))
  await move('trash/c.md', 'd.md', 'restored')
  expect(placeNow(at('c.md'))).toBe(at('d.md'))
})

test('files are found after their folder moved while no workspace was open, also those whose name was taken in the new one', async () => {
  const { at } = workspace()
  // A folder of the person's stays, even if it is empty.
  for (const folder of ['old', 'new/Notes']) mkdirSync(at(folder), { recursive: true })
  for (const name of ['plan.md', 'plan 2.md', 'Notes/a.md']) writeFileSync(at(`new/${name}`), '')
  let kept = ['old/plan.md', 'old/Notes/a.md', 'old'].map(at)
  onTestFinished(followPlaces((from, to) => (kept = kept.map((place) => movedPath(place, { from, to })))))
  // The order matters. Followers get the file first, so `old/plan.md` becomes `new/plan 2.md` and
  // is no longer under `old` when the folder's move comes. The other way round it would end as
  // `new/plan.md`, which is another file here. `isWhole` is needed because the empty `old` still
  // exists.
  noteMovedBefore([
    { from: at('old/plan.md'), to: at('new/plan 2.md') },
    { from: at('old'), to: at('new'), isWhole: true },
  ])
  await followMovedBefore()
  const now = ['new/plan 2.md', 'new/Notes/a.md', 'new'].map(at)
  expect(kept).toEqual(now)
  expect(['old/plan.md', 'old/Notes/a.md'].map((name) => placeNow(at(name)))).toEqual(now.slice(0, 2))
})

test('a follower can refuse a move, and learns if one fails', async () => {
  const { at, move } = workspace()
  writeFileSync(at('a'), '')
  const told: unknown[] = []
  const ends = [
    followMoves({
      before: ({ to }) => told.push(`before ${path.basename(to)}`),
      after: ({ to }, undone) => told.push(`${undone ? 'undone' : 'after'} ${path.basename(to)}`),
    }),
    followMoves({
      before({ to }) {
        if (to === at('closed')) throw new Error('closed')
      },
    }),
  ]
  onTestFinished(() => ends.forEach((end) => end()))
  // The first follower has already agreed when the second one throws, so it is told that the move
  // was undone.
  await expect(move('a', 'closed')).rejects.toThrow('closed')
  await expect(move('a', 'no/folder')).rejects.toThrow('ENOENT')
  await move('a', 'b')
  // What an agent's program did can't be refused.
  await hasMoved({ from: at('b'), to: at('closed'), kind: 'moved', by: 'agent' })
  expect(told).toEqual([
    'before closed',
    'undone closed',
    'before folder',
    'undone folder',
    'before b',
    'after b',
    'before closed',
    'after closed',
  ])
})

test('the app answers while it learns of many moves at once', async () => {
  const { at } = workspace()
  let hasAnswered = false
  // This runs only when the event loop gets a turn, which awaiting settled promises alone wouldn't
  // give it.
  setImmediate(() => (hasAnswered = true))
  for (const name of ['a', 'b']) await hasMoved({ from: at(name), to: at(`new ${name}`), kind: 'moved', by: 'agent' })
  expect(hasAnswered).toBe(true)
})

test('of very many moves, the oldest are forgotten, but not that another computer’s notes were followed', () => {
  const { at } = workspace()
  mkdirSync(at('own'))
  // The note's id sits on the oldest move, so it has to outlast the forgetting.
  const moves = Array.from({ length: 20_002 }, (_, n) => ({ from: at(`a${n}`), to: at(`b${n}`), at: n, ...(n === 0 && { noteId: 'x/1' }) }))
  writeFileSync(at('own/moves.jsonl'), moves.map((move) => `${JSON.stringify(move)}\n`).join(''))
  for (const _ of ['forgets', 'reads again']) {
    const { hasNote, trail } = openKeptMoves(at('own/moves.jsonl'))
    expect(hasNote('x/1')).toBe(true)
    expect(['a1', 'a20001'].map((name) => trail.placesAfter(at(name)).toArray())).toEqual([[], [at('b20001')]])
  }
})
