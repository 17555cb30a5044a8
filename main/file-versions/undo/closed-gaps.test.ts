/*
 * Compares how long Undo takes after two renames of the same 150 pictures: to unrelated names, and
 * each to the name that the one before it has just left. The first time is the yardstick for the
 * second.
 */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { expect, test } from 'vitest'
import { openPrograms } from './programs.fixture.ts'

const COUNT = 150
const name = (number: number) => `IMG_${String(number).padStart(4, '0')}`

/** How long Undo takes for pictures that a command has renamed, in milliseconds. */
async function undoing(rename: string) {
  const programs = await openPrograms()
  mkdirSync(programs.at('pictures'))
  // Number 1 stays free: IMG_0002 moves there, then IMG_0003 to IMG_0002, and so on.
  for (let number = 2; number <= COUNT + 1; number++) writeFileSync(programs.at(`pictures/${name(number)}`), `picture ${number}`)
  const reply = await programs.turn(`cd pictures; for n in {2..${COUNT + 1}}; do ${rename}; done`)
  const began = performance.now()
  await reply.undo()
  const took = performance.now() - began
  // After the shift, this name held picture 151.
  expect(readFileSync(programs.at(`pictures/${name(COUNT)}`), 'utf8')).toBe(`picture ${COUNT}`)
  await programs.close()
  return took
}

test('Undo of pictures whose numbers have moved up by one takes about as long as that of other new names', async () => {
  const other = await undoing('mv $(printf "IMG_%04d" $n) $(printf "Harbour_%04d" $n)')
  const movedUp = await undoing('mv $(printf "IMG_%04d" $n) $(printf "IMG_%04d" $((n - 1)))')
  expect(movedUp).toBeLessThan(other * 4 + 500)
})
