import { expect, onTestFinished, test } from 'vitest'
import { oldComputer } from '../../../tests/old-workspaces/old-computer.ts'
import { oldPerson } from '../../../tests/old-workspaces/person.ts'
import { createSeeded } from '../../../tests/old-workspaces/seeded.ts'
import { filesBelow, shownThings, type Form, type Kept } from '../../../tests/old-workspaces/things.ts'

/** The number of kills for each form. To run more, and with every form: `KILLS=70 vitest run main/app/start/killed-upgrades.test.ts`. */
const KILLS = Number(process.env.KILLS ?? 2)
/** Enough chats to have each kind. */
const CHATS = process.env.KILLS ? 30 : 14
const FORMS: Form[] = process.env.KILLS ? ['version-1', 'beta', 'picked'] : ['beta']

test.for(FORMS)(
  'an upgrade from %s that is killed and restarted has the same result as one that is not',
  { timeout: 60_000 + KILLS * 20_000 },
  async (form) => {
    const { below } = createSeeded(Number(process.env.SEED ?? 7))
    const start = () => {
      const computer = oldComputer(form, oldPerson(1, CHATS))
      onTestFinished(computer.remove)
      return computer
    }
    const alone = start()
    let openedAt = performance.now()
    const kept = await alone.launch({ onOpened: () => (openedAt = performance.now()) })
    const tookMs = Math.ceil(performance.now() - openedAt)
    /** Everything except the location of the computer's folders. */
    const shown = async (of: Kept, { base }: { base: string }) => JSON.stringify(await shownThings(of), null, 1).replaceAll(base, '')
    const expected = await shown(kept!, alone)

    let computer = start()
    for (let kills = 0; kills < KILLS; kills++) {
      // The launch finished before it could be killed.
      const done = await computer.launch({ killAfter: below(tookMs) })
      if (!done) continue
      expect(await shown(done, computer)).toBe(expected)
      computer.remove()
      computer = start()
    }
    const last = await computer.launch()
    expect(await shown(last!, computer)).toBe(expected)
    expect(filesBelow(last!.rootDir).filter((file) => file.includes('/.~'))).toEqual([])
  },
)
