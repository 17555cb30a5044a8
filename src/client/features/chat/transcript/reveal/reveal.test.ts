/*
 * Tests the reveal of streamed text at three levels: the speed in `advance`, the places where
 * `revealCut` may cut, and a `Stage` that combines both over time. The stage runs on a hand-driven
 * clock, so the results don't depend on real frames.
 */
import { expect, test } from 'vitest'
import { advance } from './advance.ts'
import { endsWord, revealCut } from './reveal-cut.ts'
import { Stage } from './stage.ts'

test('revealing text has a minimum speed, never slows down once finished, and follows a text that became shorter', () => {
  // A backlog of 45 units over 600 ms asks for 75 units per second, which is raised to the minimum
  // of 90. In 100 ms that shows 9 units.
  expect(advance({ shown: 0, velocity: 90 }, 45, 100, true)).toEqual({ shown: 9, velocity: 90 })
  // The 60 units left over 300 ms ask for only 200 per second, but a finished text keeps its 400.
  expect(advance({ shown: 40, velocity: 400 }, 100, 50, false).velocity).toBe(400)
  expect(advance({ shown: 40, velocity: 200 }, 12, 16, true)).toEqual({ shown: 12, velocity: 200 })
  expect(advance({ shown: 4, velocity: 200 }, 12, 0, true)).toEqual({ shown: 4, velocity: 200 })
})

/**
 * There is no line break at the end, so the last row counts as unfinished while the text streams.
 */
const TABLE = 'See:\n\n| a | b |\n| - | - |\n| 1 | 2 |\n| 3 | 4 |'
const QUOTED_TABLE = TABLE.replaceAll('\n|', '\n> |')
const NESTED_TABLE = TABLE.replaceAll('\n|', '\n    |')
/**
 * Starts with three backticks but closes them on the same line. If it counted as an open block,
 * the table after it would be taken for code.
 */
const COMMAND = '```ls -la```\n\n'
const TREE = 'See:\n\n```\n|-- src\n|   |-- index.ts\n```'
// Each case gives a name, the text, the furthest allowed cut, whether it streams, and the expected
// cut. In the first, 8 falls inside `world`, so the cut steps back to 5, just before the space.
test.each([
  ['a word that may go on', 'hello world', 8, true, 5],
  ['its end, once it is finished', 'hello world', 11, false, 11],
  ['one word alone', 'hello', 5, true, 0],
  ['one finished word', 'hello', 5, false, 5],
  ['a script without spaces', '今日は雨です', 3, true, 3],
  ['an accent of its own', 'e\u0301 so', 1, false, 0],
  ['an emoji in halves', 'hi 👋 you', 4, false, 2],
  ['a table without its divider', TABLE, TABLE.indexOf('| - ') + 3, true, TABLE.indexOf('| a')],
  ['a table whose first row is being written', TABLE, TABLE.indexOf('| 1') + 6, true, TABLE.indexOf('| 1')],
  ['the rows that are whole', TABLE, TABLE.length, true, TABLE.indexOf('| 3')],
  ['the last row of a finished reply', TABLE, TABLE.length, false, TABLE.length],
  ['the rows of a quoted table', QUOTED_TABLE, QUOTED_TABLE.length, true, QUOTED_TABLE.indexOf('> | 3')],
  ['the header of a table in a list', NESTED_TABLE, NESTED_TABLE.indexOf(' b |') + 2, true, NESTED_TABLE.indexOf('    | a')],
  ['a table below a command between three marks', COMMAND + TABLE, (COMMAND + TABLE).length, true, (COMMAND + TABLE).indexOf('| 3')],
  ['a folder tree in a block of code', TREE, TREE.indexOf(' index') + 3, true, TREE.indexOf(' index')],
  ['a sentence that names a command', 'Run `ls | sort` in it', 12, true, 9],
])('a cut through %s', (_, text, upTo, isStreaming, cut) => {
  expect(revealCut(text, upTo, isStreaming)).toBe(cut)
})

test('a cut in the last word only counts if words are not separated by spaces', () => {
  expect([endsWord('ab', 2), endsWord('雨', 1), endsWord('ab cd', 2)]).toEqual([false, true, true])
})

/**
 * Time moves in steps of 16 ms and runs at most one requested frame per step. `pass` rounds up to
 * whole steps, so `pass(50)` takes 64 ms.
 */
function createTestStage() {
  let time = 0
  let frame: (() => void) | undefined
  const stage = new Stage({
    now: () => time,
    nextFrame: (callback) => void (frame = callback),
  })
  const pass = (ms: number) => {
    for (const end = time + ms; time < end;) {
      time += 16
      const due = frame
      // Cleared before the call, because the callback may request the next frame.
      frame = undefined
      due?.()
    }
  }
  return { stage, pass, isTicking: () => frame !== undefined }
}

test('existing text appears at once, and later text in complete words, never going back', () => {
  const { isTicking, pass, stage } = createTestStage()
  stage.setTarget('a', 'The coach has 49 se', true)
  expect(stage.cutOf('a')).toBeUndefined()
  const whole = 'The coach has 49 seats and a driver who stays the night'
  stage.setTarget('a', whole, true)
  const cuts = [stage.cutOf('a')]
  stage.subscribeReveal('a', () => cuts.push(stage.cutOf('a')))
  pass(3000)
  expect(cuts[0]).toBe(19)
  expect(cuts).toEqual(cuts.toSorted((a, b) => (a ?? 0) - (b ?? 0)))
  // The last word may still go on, so it is held back and the clock rests. Marking the text as
  // finished wakes the stage and releases the word.
  expect(whole.slice(0, cuts.at(-1))).toBe('The coach has 49 seats and a driver who stays the')
  expect(isTicking()).toBe(false)
  stage.setTarget('a', whole, false)
  pass(50)
  expect(stage.isRevealing('a')).toBe(false)
})

test('a held text appears from its beginning, and a stopped clock stops everything', () => {
  const { pass, stage } = createTestStage()
  stage.setTarget('a', 'One two three', false, true)
  stage.setTarget('a', 'One two three', false)
  stage.hold('settle:1', 300)
  stage.setRate(0)
  pass(2000)
  expect([stage.cutOf('a'), stage.isHeld('settle:1')]).toEqual([0, true])
  // `setRate` first settles the elapsed time at the old rate, so the 2000 ms spent at rate 0 don't
  // count towards the hold.
  stage.setRate(1)
  pass(320)
  expect([stage.cutOf('a'), stage.isHeld('settle:1')]).toEqual([undefined, false])
})

// The second text has no line breaks. At 24000 units its shortest piece is about 24000 / 200 = 120
// units, which groups many words into one redraw. In the first text the limit stays below one
// unit.
test.each([
  ['short paragraphs by words', 'words and words\n\n', 400],
  ['one very long paragraph by lines', 'words and words ', 80],
])('a long text appears in %s, to its end', (_, piece, mostPieces) => {
  const { pass, stage } = createTestStage()
  const text = piece.repeat(1500)
  stage.setTarget('a', text, true)
  let pieces = 0
  stage.subscribeReveal('a', () => pieces++)
  const whole = text + piece.repeat(120)
  for (let length = text.length; length < whole.length; length += 8) {
    stage.setTarget('a', whole.slice(0, length), true)
    pass(16)
  }
  expect(pieces).toBeLessThan(mostPieces)
  expect(pieces).toBeGreaterThan(mostPieces / 10)
  stage.setTarget('a', whole, false)
  pass(1000)
  expect(stage.isRevealing('a')).toBe(false)
})
