/*
 * Checks what happens when a text changes behind the agent's back and the agent then writes it
 * from what it read before. The first such write must not bring back what others took out, but
 * tells the agent about it; repeating the write then goes through. Each test plays its acts in
 * order with `writer.turn`, mixing the agent's calls with plain functions that act as somebody
 * else.
 */
import { renameSync, rmSync } from 'node:fs'
import { setTimeout as pause } from 'node:timers/promises'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { recordRollover } from '../agent/window/rollover.ts'
import { readSession } from './capabilities/session-view.ts'
import { openWriter, type Act, type Writer } from './seen-files.fixture.ts'

let writer: Writer
// `CHAPTER` is declared further down, which works because the hook runs only after the whole
// module was evaluated.
beforeEach(async () => {
  writer = await openWriter()
  writer.write('one.md', CHAPTER)
})
afterEach(() => writer.close())

const LINES = ['# The garden', 'It had rained all night.', 'Nobody was up yet.', 'Then the gate opened.', 'It creaked like never before.']
/**
 * Puts a blank line between paragraphs and a line break at the end. The `cat >` variant needs that
 * last break, or `END` would not stand on a line of its own.
 */
const textOf = (lines: string[]) => `${lines.join('\n\n')}\n`
const CHAPTER = textOf(LINES)
/**
 * Changes only the paragraph at index 3, which no row below takes out, so the agent's edit and the
 * other's removal never touch the same one.
 */
const CHANGED = CHAPTER.replace('opened', 'was open')

/**
 * The quotes around `END` keep the shell from expanding anything in the text.
 */
const writes = {
  write_file: (content: string) => writer.call('write_file', 'one.md', { content }),
  'cat >': (text: string) => writer.bash(`cat > one.md <<'END'\n${text}END\n`),
}

test.each<[taken: number, read: string, what: string, write: keyof typeof writes, text: string]>([
  [0, 'cat one.md', 'changes a word', 'write_file', CHANGED],
  [2, 'cat one.md', 'changes a word', 'write_file', CHANGED],
  [2, 'cat -n one.md', 'changes a word', 'write_file', CHANGED],
  [2, 'cat one.md', 'changes a word', 'cat >', CHANGED],
  [4, 'cat one.md', 'changes a word', 'cat >', CHANGED],
  [2, 'cat one.md', 'adds a line', 'cat >', `${CHAPTER}\nThe end.\n`],
  [2, 'cat one.md', 'changes every line', 'write_file', CHAPTER.replaceAll('.', '!')],
])('paragraph %i, taken out after `%s`, only comes back once the agent, which %s by %s, was told', async (taken, read, _, write, text) => {
  const takeOut = async () => {
    // The times of files lag a little behind the clock.
    await pause(20)
    writer.write('one.md', textOf(LINES.toSpliced(taken, 1)))
  }
  // Drops the last character, so the check also finds the paragraph in the row that turns full
  // stops into exclamation marks: index 2 gives `Nobody was up yet`.
  const gone = LINES[taken]?.slice(0, -1)
  // `takeOut` is no call of the agent and adds no result, so the write after the read and the
  // sleep is the third.
  const [, , told] = await writer.turn(writer.bash(read), takeOut, writer.bash('sleep 0.1'), writes[write](text))
  expect([told, writer.read('one.md')]).toEqual([expect.stringContaining(`\n-${gone}`), expect.not.stringContaining(gone ?? '')])
  await writer.turn(writes[write](text))
  expect(writer.read('one.md')).toBe(text)
})

test('a paragraph that the agent moves there from another text is no news', async () => {
  writer.write('two.md', textOf(['# The sea', 'It had rained all night.', 'Far out was a sail.', 'Nobody was up yet.']))
  const saved = textOf([...LINES, 'The end.'])
  await writer.turn(writer.bash('cat *.md'), () => pause(20).then(() => writer.write('one.md', saved)), writer.bash('cat one.md'))
  // Yields the night, then the sail from `two.md`, then `Nobody was up yet.` The agent has seen
  // each paragraph, so the first write has to be saved as it is.
  const moved = saved.replace('night.\n', 'night.\n\nFar out was a sail.\n')
  await writer.turn(writes['cat >'](moved))
  expect(writer.read('one.md')).toBe(moved)
})

test('what others change after a long history was cut isn’t lost when the agent writes the text from its summary', async () => {
  await writer.turn(writer.bash('cat one.md'))
  const { chatId, sessionId } = writer.place.of
  const { window: history = [] } = (await readSession({ chatId, sessionId })) ?? {}
  // From here on the agent knows the chapter only from the summary, no longer from the output of
  // `cat`.
  await recordRollover({ chatId, history, model: 'any', sessionId, summary: { summary: `The chapter is:\n${CHAPTER}`, usage: {} } })
  await pause(20)
  writer.write('one.md', `Mine.\n\n${textOf(LINES.toSpliced(2, 1))}`)
  const [told] = await writer.turn(writes.write_file(CHANGED))
  expect(told).toMatch(/\n\+Mine\.[^]*\n-Nobody was up yet\./)
})

// `acts` are functions because the table is built when the module loads, before the hook has set
// `writer`.
test.each<[what: string, write: keyof typeof writes, acts: () => Act[], isTold: boolean]>([
  ['has renamed', 'write_file', () => [writer.bash('cat one.md'), () => renameSync(writer.at('one.md'), writer.at('two.md'))], true],
  ['has deleted', 'cat >', () => [writer.call('read_file', 'one.md'), () => rmSync(writer.at('one.md'))], true],
  ['hadn’t touched when it renamed it', 'write_file', () => [writer.bash('cat one.md'), writer.bash('mv one.md two.md')], false],
])('the agent hears if it writes a text again that somebody %s (%s)', async (_, write, acts, isTold) => {
  const told = await writer.turn(...acts(), writes[write](CHANGED), writes[write](CHAPTER))
  // Only the last two results belong to the writes. The notice may come with the first at most,
  // and not at all if the agent moved the file itself.
  expect(told.map((each) => each.includes('you knew there was gone')).slice(-2)).toEqual([isTold, false])
})
