import { readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { workDir } from '@tesselwick/workspace/lib/files/open-places.ts'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { hashOf, keepCopy } from '../keep-version.ts'
import { forgetVersions, noteVersions } from '../noted-versions.ts'
import { idOf } from '../places/on-disk.ts'
import { VERSIONS_FOLDER } from '../trim-versions.ts'
import { openPrograms, type Programs } from './programs.fixture.ts'
import { undoableReplies, undoReplyFiles } from './undo-replies.ts'

let programs: Programs
const at = (name: string) => programs.at(name)
const all = () => Object.fromEntries(readdirSync(programs.folder).map((name) => [name, readFileSync(at(name), 'utf8')]))
beforeEach(async () => {
  programs = await openPrograms()
})
afterEach(() => programs.close())

const isUnsure = true

/** What earlier versions noted of a turn, while it does the same here. */
function createEarlierTurn() {
  const folder = path.join(workDir(programs.turns.chatId), VERSIONS_FOLDER)
  return {
    change: async (name: string, text: string | null, more = {}) => {
      const held = readFileSync(at(name))
      const copy = await keepCopy(held, folder, { file: at(name), mode: 0o644 })
      if (text === null) rmSync(at(name))
      else writeFileSync(at(name), text)
      const left = text === null ? null : hashOf(Buffer.from(text))
      return { copy, hash: hashOf(held), hostPath: at(name), left, path: name, real: at(name), size: held.length, ...more }
    },
    make: async (name: string, more = {}) => {
      writeFileSync(at(name), 'new')
      return { real: at(name), id: (await idOf(at(name))) ?? '', left: hashOf(Buffer.from('new')), ...more }
    },
    move: async (from: string, to: string, more = {}) => {
      renameSync(at(from), at(to))
      return { from: at(from), to: at(to), id: (await idOf(at(to))) ?? '', ...more }
    },
  }
}

test('what earlier versions noted is undone, but for what may have been somebody else’s doing', async () => {
  const names = ['changed', 'moved', 'removed', 'replaced', 'replacing', 'theirs', 'their move']
  for (const name of names) writeFileSync(at(name), `old ${name}`)
  const before = all()
  const { messageId, offer, undo } = await programs.turn(() => {})
  const { change, make, move } = createEarlierTurn()
  await noteVersions(programs.turns.chatId, {
    reply: messageId,
    kind: 'original',
    files: [
      await change('changed', 'new'),
      await change('removed', null),
      await change('replaced', 'old replacing'),
      await change('theirs', 'by the person', { isUnsure }),
    ],
    made: [await make('made'), await make('made by them', { isUnsure })],
    moved: [await move('moved', 'moved on'), await move('replacing', 'replaced'), await move('their move', 'moved by them', { isUnsure })],
  })
  expect((await offer())?.stay).toEqual([])
  expect((await undo()).refused).toEqual([])
  const { 'their move': theirMove, ...others } = before
  expect(all()).toEqual({ ...others, theirs: 'by the person', 'made by them': 'new', 'moved by them': theirMove })
})

test('a reply is undone of which there are only the chat’s own records', async () => {
  const { turns } = programs
  writeFileSync(at('letter.txt'), 'old')
  turns.provider.answer(
    { parts: [{ tool: 'run', input: { name: 'echo new > letter.txt' } }] },
    `Here.\n\n\`\`\`files\n${at('letter.txt')}\n\`\`\``,
  )
  await turns.say('Write it')
  await turns.rest()
  await forgetVersions(turns.chatId)
  const [{ messageId }] = await undoableReplies(turns.chatId)
  await undoReplyFiles({ chatId: turns.chatId, messageId })
  expect(all()).toEqual({ 'letter.txt': 'old' })
})
