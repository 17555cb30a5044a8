/*
 * Runs real `mv` and `sed -i` commands on one chapter and checks that the app takes the result for
 * the same file under a new name. `turnWith` writes the chapter, collects the moves told during
 * the turn and hands them back with the reply. The first test then undoes the reply and the second
 * asks for the new place while the turn is still running.
 */
import { readdirSync, readFileSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { identityOf, type FileIdentity } from '../../base/files/identity.ts'
import { followMoves } from '../../base/files/moves.ts'
import { takenByAgents } from '../../files/renamed-places.ts'
import { openPrograms, type Programs } from './programs.fixture.ts'

// Programs such as `sed -i` save by a new file. For people it is the same one, also if the agent has renamed it.

let programs: Programs
beforeEach(async () => {
  programs = await openPrograms()
})
afterEach(() => programs.close())

const CHAPTER = '# One\n\ntext\n'

/** Runs commands on a chapter and returns the reply, with all moves of which the app is told. */
async function turnWith(...calls: Parameters<Programs['turn']>) {
  writeFileSync(programs.at('1.md'), CHAPTER)
  const moves: string[] = []
  const end = followMoves({ after: ({ from, kind, to }) => void moves.push(`${kind} ${path.basename(from)} ${path.basename(to)}`) })
  const reply = await programs.turn(...calls)
  // Ends before the reply can be undone, so moves made by undoing aren't among `moves`.
  end()
  return { ...reply, moves }
}
/**
 * The line break in front leaves a blank line after the chapter's text, so this is a paragraph of
 * its own, apart from the lines that `sed` changes.
 */
const write = () => writeFileSync(programs.at('2.md'), '\nmine\n', { flag: 'a' })

// In the last two rows the person writes between two commands of the same reply, so nothing is
// left to do after the turn. The expected end is the same.
test.each([
  ['renamed and then edited', ['mv 1.md 2.md; sed -i s/One/Two/ 2.md'], write],
  ['edited and then renamed', ['sed -i s/One/Two/ 1.md; mv 1.md 2.md'], write],
  ['renamed and edited before the person wrote', ['mv 1.md 2.md; sed -i s/One/Two/ 2.md', write, 'sed -i s/text/words/ 2.md'], () => {}],
  ['renamed before the person wrote and edited after that', ['mv 1.md 2.md', write, 'sed -i s/One/Two/ 2.md'], () => {}],
])('a chapter that was %s has moved, and goes back with what the person wrote in it', async (_, calls, then) => {
  const { moves, offer, undo } = await turnWith(...calls)
  expect(moves).toEqual(['moved 1.md 2.md'])
  then()
  expect((await offer())?.stay).toEqual([])
  await undo()
  expect([readdirSync(programs.folder), readFileSync(programs.at('1.md'), 'utf8')]).toEqual([['1.md'], `${CHAPTER}\nmine\n`])
})

const NEW = 'echo "# One again" > 1.md'
test.each([
  ['was renamed and edited', `mv 1.md 2.md; sed -i s/One/Two/ 2.md; ${NEW}`, '2.md'],
  ['was edited and renamed', `sed -i s/One/Two/ 1.md; mv 1.md 2.md; ${NEW}`, '2.md'],
  ['only has a backup there', 'sed -i.bak s/One/Two/ 1.md', undefined],
])('the app knows where a chapter is that %s while a new one takes its name, also before it is told', async (_, command, name) => {
  const chapter = programs.at('1.md')
  let found: unknown
  let file: FileIdentity | null = null
  const { moves } = await turnWith(
    async () => (file = await identityOf(chapter)),
    command,
    async () => (found = file && (await takenByAgents(file, chapter))),
  )
  // A backup beside the chapter is no new place for it: nothing is found and no move is told.
  expect([found, moves]).toEqual(name ? [programs.at(name), [`moved 1.md ${name}`]] : [undefined, []])
})
