/*
 * Runs git commands through the agent's shell in a real repository and checks which lost words the
 * agent hears of. Before each test a fresh folder gets one commit that holds the chapter, so text
 * added later is in no commit until a test commits it. Words that git still keeps, that the agent
 * has just read or that stay in the file must not be told.
 */
import { execFileSync } from 'node:child_process'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { openWriter, type Writer } from '../seen-files.fixture.ts'

const CHAPTER = 'It had rained all night.\n\nNobody was up yet.\n'
const MINE = 'Only the old cat sat on the wall.'

let writer: Writer
const git = (...given: string[]) => execFileSync('git', ['-c', 'user.name=a', '-c', 'user.email=a@b', ...given], { cwd: writer.at('.') })
beforeEach(async () => {
  writer = await openWriter()
  writer.write('one.md', CHAPTER)
  git('init', '-q')
  git('add', '-A')
  git('commit', '-qm', 'one')
})
afterEach(() => writer.close())

test.each(['git checkout -- .', 'git restore .', 'git reset -q --hard'])(
  'the agent hears of words in no commit that it takes away by %s, unless it has read them',
  async (command) => {
    writer.save('one.md', CHAPTER + MINE)
    expect(await writer.turn(writer.bash(command))).toEqual([expect.stringContaining(`+${MINE}`)])
    expect(writer.read('one.md')).toBe(CHAPTER)
    writer.save('one.md', CHAPTER + MINE)
    // The same loss again, but `git diff` prints the words earlier in the turn, so the second
    // result must not repeat them.
    const [, told] = await writer.turn(writer.bash('git diff'), writer.bash(command))
    expect([told, writer.read('one.md')]).toEqual([expect.not.stringContaining(MINE), CHAPTER])
  },
)

test.each(['git gc -q', 'true'])('the agent hears nothing of words that git keeps for another branch (%s)', async (pack) => {
  git('checkout', '-qb', 'other')
  writer.save('one.md', CHAPTER + MINE)
  git('commit', '-qam', 'two')
  // `git gc` moves the objects into a pack, while `true` leaves them as loose files, so both
  // places where a kept text is looked up get tested.
  execFileSync('/bin/sh', ['-c', pack], { cwd: writer.at('.') })
  expect(await writer.turn(writer.bash('git checkout -q -; git log --oneline'))).toEqual([expect.not.stringContaining(MINE)])
  expect(writer.read('one.md')).toBe(CHAPTER)
})

test('the agent hears nothing of words that are still there after it has corrected and committed them', async () => {
  writer.save('one.md', CHAPTER + MINE)
  // The edit comes before the commit, so git never stores the exact text that was saved, only the
  // one with “day”.
  const [told] = await writer.turn(writer.bash(`sed -i 's/night/day/' one.md; git -c user.name=a -c user.email=a@b commit -qam two`))
  expect([told, writer.read('one.md')]).toEqual([expect.not.stringContaining(MINE), CHAPTER.replace('night', 'day') + MINE])
})
