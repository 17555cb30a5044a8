/*
 * Checks that Undo brings a folder back exactly as it was when the chat has lost its access in the
 * meantime. Access ends after the command, during it, or, in the last test, for a single file.
 */
import { setTimeout as pause } from 'node:timers/promises'
import { existsSync, writeFileSync } from 'node:fs'
import { expect, onTestFinished, test } from 'vitest'
import { addGrant, removeGrant } from '../../permissions/grants/chat-grants.ts'
import { endingWhatLosesFolders } from '../../shell/processes/closed-folders.ts'
import { openPrograms, type Programs } from './programs.fixture.ts'

/**
 * made.txt comes last, so once it exists the other three changes are done.
 */
const CHANGES = 'echo new > letter.txt; mv plan.txt moved.txt; rm photo.txt; echo made > made.txt'

async function opened() {
  const programs = await openPrograms()
  onTestFinished(() => programs.close())
  for (const name of ['letter', 'plan', 'photo']) writeFileSync(programs.at(`${name}.txt`), name)
  return programs
}
const takeBack = ({ folder, turns }: Programs) => endingWhatLosesFolders(() => removeGrant(turns.chatId, folder))

test.runIf(process.platform === 'linux').each<[string, (programs: Programs) => Parameters<Programs['turn']>]>([
  ['after its work', (programs) => [CHANGES, () => takeBack(programs)]],
  [
    'while it works there',
    (programs) => {
      // Not awaited, because the command can start only once this function has returned; the wait
      // for made.txt runs beside it.
      void (async () => {
        while (!existsSync(programs.at('made.txt'))) await pause(20)
        await takeBack(programs)
      })()
      // The sleep keeps the command running while access is taken away, and the fallback to true
      // lets it end with success if the sleep is cut short.
      return [`${CHANGES}; sleep 30 || true`]
    },
  ],
])('a reply can be undone although its folder was taken back from the chat %s', async (_, callsOf) => {
  const programs = await opened()
  const before = programs.all()
  const reply = await programs.turn(...callsOf(programs))
  expect(Object.keys(programs.all())).toEqual(['letter.txt', 'made.txt', 'moved.txt'])
  await reply.undo()
  expect(programs.all()).toEqual(before)
})

test.runIf(process.platform === 'linux')(
  'a reply can be undone although the one file that it changed was taken back from the chat',
  async () => {
    const programs = await opened()
    const { at, folder, turns } = programs
    const before = programs.all()
    // Without this, the folder's grant would still cover letter.txt after its own is removed.
    await removeGrant(turns.chatId, folder)
    await addGrant(turns.chatId, { path: at('letter.txt'), kind: 'file', source: 'card' })
    const reply = await programs.turn('echo new > letter.txt', () => removeGrant(turns.chatId, at('letter.txt')))
    expect(programs.all()).not.toEqual(before)
    await reply.undo()
    expect(programs.all()).toEqual(before)
  },
)
