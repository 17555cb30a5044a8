import '@tesselwick/shared/quick-lists.ts'
import remarkGfm from 'remark-gfm'
import remarkParse from 'remark-parse'
import { unified } from 'unified'
import { expect, it } from 'vitest'
import { randomMarkdown, seeded } from './random-documents.fixture.ts'
import { readInPieces } from './read-in-pieces.ts'

const parser = unified().use(remarkParse).use(remarkGfm).freeze()
const words = 'Words of a long paragraph, which go on and on. '.repeat(500)

it.each([
  ['headings', 3, ''],
  ['code with a heading in it', 3, '```sh\n\n# not a heading\n\n```\n'],
  ['longer fences', 3, '````\n\n```\n\n# not a heading\n\n````\n\n~~~~ a\n\n~~~\n\n# nor this\n\n~~~~~\n'],
  ['code that never ends', 3, '```\n\n# not a heading\n'],
  ['code in a list, whose end looks like a beginning', 1, '- a\n\n  ```\n  b\n\n## Two\n\n  ```\n\n# not a heading\n'],
  ['a definition at the end', 1, '[a][b]\n\n'],
  ['a comment', 1, '<!--\n\n# not a heading\n\n-->\n'],
  ['Windows line ends', 3, 'a\r\n\r\n## b\r\n\r\nc\r\n'],
])('parses a long text in pieces with the same result as at once: %s', (name, pieces, part) => {
  const text = `${`# One\n\n${part}\n${words}\n\n`.repeat(3)}${name.startsWith('a definition') ? '[b]: /c\n' : ''}`
  let reads = 0
  const tree = readInPieces(text, (piece) => (reads++, parser.parse(piece)))
  expect(tree).toEqual(parser.parse(text))
  expect(reads).toBe(pieces)
})

it('parses random documents in pieces with the same result as at once', () => {
  for (let seed = 0; seed < 6; seed++) {
    const random = seeded(seed)
    const text = Array.from({ length: 3 }, () => `# Next\n\n${randomMarkdown(random, 5)}\n\n${words}\n\n`).join('')
    expect(
      readInPieces(text, (piece) => parser.parse(piece)),
      `document ${seed}`,
    ).toEqual(parser.parse(text))
  }
})
