import { writeFileSync } from 'node:fs'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { openPrograms } from './programs.fixture.ts'
import { undoProgress } from './undo-replies.ts'

test('while a reply is undone, each file counts as soon as it is back', async () => {
  const programs = await openPrograms()
  const numbers = Array.from({ length: 20 }, (_, number) => number)
  for (const number of numbers) for (const name of ['changed', 'renamed']) writeFileSync(programs.at(`${name} ${number}`), name)
  const reply = await programs.turn('for n in {0..19}; do echo >> "changed $n"; mv "renamed $n" "new $n"; done')
  const seen = new Set<string>()
  let isDone = false
  const undone = reply.undo().finally(() => (isDone = true))
  while (!isDone) {
    const { all, done } = undoProgress(programs.turns.chatId) ?? {}
    seen.add(`${done} of ${all}`)
    await nextTurn()
  }
  expect((await undone).restored).toHaveLength(40)
  expect(Array.from(seen).filter((each) => each.endsWith(' of 40')).length).toBeGreaterThan(20)
  await programs.close()
})
