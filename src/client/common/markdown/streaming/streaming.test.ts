/*
 * Checks the reading of Markdown that grows, from the splitting into blocks up to the drawn
 * result. A text that arrives in seeded random pieces must give the same drawing and the same
 * blocks as the whole text, and its earlier blocks must remain the same objects. The tables at the
 * end check single steps directly: where blocks are split, which half-written endings are held
 * back and when a code fence is open. One test limits the working time for long, monotonous input.
 */
import { workedMs } from '@tesselwick/shared/growth.fixture.ts'
import { beforeAll, describe, expect, test } from 'vitest'
import { loadStage } from '../pipeline/stages.ts'
import { SAMPLE_REPLY } from '../sample-reply.ts'
import { isFenceOpen, isFenceOpenerArriving } from './arriving-fences.ts'
import { readMarkdown } from './document.ts'
import { arriving, drawn, drawnWhole, seeded } from './drawn-blocks.fixture.ts'
import { withoutHalfWritten } from './half-written.ts'
import { readBlocks } from './split-blocks.ts'

/**
 * Without an earlier reading, the text is split from its beginning.
 */
const sourcesOf = (text: string) => readBlocks(text).blocks.map(({ source }) => source)

beforeAll(async () => {
  await Promise.all((['arriving', 'html', 'math'] as const).map(loadStage))
})

describe('a text that arrives in pieces', () => {
  test('has the same result as the whole text, wherever it was cut', () => {
    const expected = drawnWhole(SAMPLE_REPLY)
    expect(drawn(readMarkdown(SAMPLE_REPLY, false))).toBe(expected)
    for (let seed = 1; seed <= 40; seed++) expect(drawn(arriving(SAMPLE_REPLY, seeded(seed)))).toBe(expected)
  })

  test('has the same result as a short text that is parsed at once', () => {
    // Contains no `<`, `$$` or `]:` and doesn't begin with `---`, so `isPlainAndShort` accepts it.
    // The rule near the end doesn't matter, because that pattern looks for `---` only at the
    // start.
    const text =
      '# Plan\n\nOne **two**\n\n- a\n\n  b\n- c\n\n| A | B |\n| - | - |\n| x | 1 |\n\n```ts title="a"\nlet a\n```\n\n> End [a] [^1]\n\n---\n'
    const once = readMarkdown(text, false)
    expect(once.blocks).toHaveLength(1)
    expect(drawn(once)).toBe(drawn(arriving(text, seeded(1))))
  })

  test('keeps its blocks unchanged while it grows', () => {
    const text = Array.from(
      { length: 30 },
      (_, index) => `Paragraph ${index} with **weight**[^1].\n\n<img src="data:,">\n\n- one\n- two\n\n`,
    ).join('')
    let changed = 0
    // The footnote's definition comes after all paragraphs that cite it. Its arrival must not
    // replace them either.
    arriving(`${text}[^1]: A note.\n`, seeded(7), ({ before, now }) => {
      // The last two may still be one block. A line's block is only certain at its end.
      changed += before?.blocks.slice(0, -2).filter((block, index) => now.blocks[index] !== block).length ?? 0
    })
    expect(changed).toBe(0)
  })

  test('redraws references once for their definition, not for each letter of the address', () => {
    const text = `${'See [the offer][hostel].\n\n'.repeat(20)}The end.\n\n`
    const definition = '[hostel]: https://hostel.example/offers/34\n'
    let reading = readMarkdown(text, true)
    let changes = 0
    // Adds one character at a time and passes on the last reading. The first block uses the link,
    // so a new object there means that it was redrawn.
    for (let end = 1; end <= definition.length; end++) {
      const next = readMarkdown(text + definition.slice(0, end), true, reading)
      if (next.blocks[0] !== reading.blocks[0]) changes++
      reading = next
    }
    expect(changes).toBe(1)
    expect(reading.blocks[0].references?.links[0].url).toBe('https://hostel.example/offers/34')
  })

  test('is cut in the same way as at once, with any line breaks', () => {
    for (const text of [
      SAMPLE_REPLY,
      SAMPLE_REPLY.replaceAll('\n', '\r\n'),
      `---\ntitle: Tour\n---\n${SAMPLE_REPLY}`,
      '---\nA rule.\n\nText\n',
    ])
      for (let seed = 1; seed <= 5; seed++) {
        const blocks = sourcesOf(text)
        expect(blocks.join('')).toBe(text)
        // `readBlocks` returns the original text with its carriage returns, while the blocks of
        // `arriving` have none. They are removed here before the comparison.
        expect(arriving(text, seeded(seed)).blocks.map(({ source }) => source)).toEqual(blocks.map((block) => block.replaceAll('\r', '')))
      }
  })
})

test.each(['12 34 56\n', '\n', '<p "', '[1]\n'])('a long text consisting only of %j does not block the window', (piece) => {
  // `repeat` rounds down: the piece of 9 characters is repeated 22,222 times, which makes 199,998
  // characters.
  const text = piece.repeat(200_000 / piece.length)
  const began = workedMs()
  // The inner call reads the long text from nothing, the outer one continues from it. Both count
  // towards the limit.
  readMarkdown(`${text} b`, true, readMarkdown(text, true))
  expect(workedMs() - began).toBeLessThan(2000)
})

// Empty lines belong to the block before them. An element stays open until its last closing tag,
// so the inner `</details>` doesn't end the block, whereas `<img>` and `<thinking>` hold nothing
// back. Dollar signs in code or within a sentence don't open a formula.
test.each([
  ['', []],
  ['a\n\n\nb', ['a\n\n\n', 'b']],
  [
    '<details>\n\na\n\n<details>\n\nb\n\n</details>\n\nc\n\n</details>\n\nd',
    ['<details>\n\na\n\n<details>\n\nb\n\n</details>\n\nc\n\n</details>\n\n', 'd'],
  ],
  ['<img src="x">\n\na<br>\n\nb', ['<img src="x">\n\n', 'a<br>\n\n', 'b']],
  ['<thinking>\n\na\n\nb', ['<thinking>\n\n', 'a\n\n', 'b']],
  ['$$\na\n\nb', ['$$\na\n\nb']],
  ['```\n$$\n```\n\na\n\nb', ['```\n$$\n```\n\n', 'a\n\n', 'b']],
  ['It cost $$ once.\n\nNow less.', ['It cost $$ once.\n\n', 'Now less.']],
])('%j is split into its blocks', (text, blocks) => {
  expect(sourcesOf(text)).toEqual(blocks)
})

test.each([
  ['To do:\n-', 'To do:\n'],
  ['- a\n- [ ]', '- a\n'],
  ['1. a\n2.', '1. a\n'],
  ['* *', ''],
  ['- a', '- a'],
  ['**', ''],
  ['So\n\n$$\nx = \\frac{', 'So\n\n'],
  ['$$\nx\n$$', '$$\nx\n$$'],
  ['a\n[b]: https://b.ex', 'a\n'],
])('while %j arrives, %j is drawn', (source, drawnSoFar) => {
  expect(withoutHalfWritten(source)).toBe(drawnSoFar)
})

// A fence is closed by at least as many of the same character: five backticks close three, but
// three don't close four, and tildes don't close backticks.
test.each([
  ['```ts\na', true],
  ['```ts\na\n```', false],
  ['```ts\na\n`````  ', false],
  ['````\na\n```', true],
  ['```\na\n~~~', true],
  ['> ```\n> a\n> ```', false],
  ['```', true],
])('%j is an open fence: %s', (source, isOpen) => {
  const node = { position: { start: { offset: 0 }, end: { offset: source.length } } }
  expect(isFenceOpen(source, node)).toBe(isOpen)
  // Of these cases, only the bare fence has no line break yet, so its opening line may still grow.
  expect(isFenceOpenerArriving(source, node)).toBe(source === '```')
})
