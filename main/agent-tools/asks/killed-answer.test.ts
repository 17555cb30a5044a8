import { execFile } from 'node:child_process'
import { existsSync, readFileSync } from 'node:fs'
import path from 'node:path'
import { newDeviceId } from '@tesselwick/workspace/lib/ids/device-id.ts'
import { newFolder } from '@tesselwick/workspace/lib/records/chat-records.fixture.ts'
import { expect, test } from 'vitest'
import { oneFile } from '../../../tests/one-file.ts'

const program = await oneFile(path.join(import.meta.dirname, 'killed-answer.fixture.ts'))
/** More than there are. A run that isn't killed ends by itself. */
const WRITES = 18

/** Shared, because the same program starts many times. */
const NODE_COMPILE_CACHE = newFolder()

function run(root: string, ...args: string[]): Promise<{ killed: boolean; said: string }> {
  const env = { ...process.env, HOME: root, NODE_COMPILE_CACHE }
  return new Promise((resolve, reject) => {
    execFile(process.execPath, [program, root, ...args], { env }, (error, said, failure) => {
      if (error && error.signal !== 'SIGKILL') reject(new Error(failure || error.message))
      else resolve({ killed: error !== null, said })
    })
  })
}

test('an answered card is carried out exactly once, whenever the app is killed', { timeout: 120_000 }, async () => {
  await run(newFolder(), newDeviceId())
  const outcomes = await Promise.all(
    Array.from({ length: WRITES }, async (_, index) => {
      const root = newFolder()
      const device = newDeviceId()
      const { killed } = await run(root, device, String(index + 1))
      const { said } = await run(root, device)
      const turns = existsSync(path.join(root, 'turns')) ? readFileSync(path.join(root, 'turns'), 'utf8').length / 'turn\n'.length : 0
      return { after: index + 1, killed, turns, ...(JSON.parse(said) as object) }
    }),
  )
  const kills = outcomes.filter(({ killed }) => killed).length
  // The writes are the answer, its receipt, the settings, the closing, the note, its turn and the final record.
  expect(kills).toBeGreaterThanOrEqual(8)
  expect(kills).toBeLessThan(WRITES)
  for (const outcome of outcomes) {
    expect(outcome).toMatchObject({ errors: [], grants: 1, notes: 1, stages: ['closed true'] })
    expect(outcome.turns).toBeLessThanOrEqual(1)
  }
  // If the answer was saved but not carried out, the next start carries it out.
  expect(outcomes[0]?.turns).toBe(1)
})
