/*
 * Checks the handling of a command's output: cuts at character boundaries, the buffers that keep
 * part of a long text, the filters that rewrite and mask it, and the forwarder that sends it on in
 * lines. Limits are in UTF-8 bytes while results are compared as strings, so characters of two to
 * four bytes are placed on the limits to reveal split or lost ones.
 */
import { workedMs } from '@tesselwick/shared/growth.fixture.ts'
import { expect, test } from 'vitest'
import { BoundedText } from './bounded-text.ts'
import { ChunkWindow } from './chunk-window.ts'
import { filterShellOutput, maskCredentials } from './filter-shell-output.ts'
import { DisplayDecoder, LineForwarder, MAX_PARTIAL_LINE_BYTES } from './forward-lines.ts'
import { utf8Prefix, utf8Suffix } from './utf8-cuts.ts'

test('a window keeps the newest text and says once how much is missing before it', () => {
  const window = new ChunkWindow(10)
  window.write('abcdef')
  window.write('ghijkl')
  expect(window.take()).toEqual({ text: 'cdefghijkl', omittedBytes: 2 })
  expect(window.take()).toEqual({ text: '', omittedBytes: 0 })
})

test('whatever is written, a window keeps complete characters at its end and counts every byte', () => {
  const pieces = ['a', 'é', '€uro', '🦊', 'long enough to push all of it out at once 🦊', '']
  for (const cap of [1, 3, 7, 16]) {
    const window = new ChunkWindow(cap)
    let all = ''
    for (let turn = 0; turn < 200; turn++) {
      // 7 leaves a remainder of 1 for six pieces, so this goes through them in order, the empty
      // one included.
      const piece = pieces[(turn * 7) % pieces.length]
      window.write(piece)
      all += piece
      expect(window.bytes).toBeLessThanOrEqual(cap)
      // A cut inside a character would put U+FFFD into the text, which `all` doesn't contain.
      expect(all.endsWith(window.peek())).toBe(true)
      // With a cap of 1, "a" followed by "é" leaves the window empty, with 3 bytes omitted.
      expect(window.bytes + window.omittedBytes).toBe(Buffer.byteLength(all))
    }
  }
})

test('a text that is too long loses its middle, and the beginning ends before a character that does not fit', () => {
  const text = new BoundedText(5, 4)
  text.write('abc')
  expect(text.toString()).toBe('abc')
  text.write('€')
  text.write('de')
  // "€" would make the beginning 6 bytes long, and "€de" is one byte too long for the end, so all
  // three of its bytes go.
  expect(text.toString()).toBe('abc\n[... 3 bytes omitted ...]\nde')
  expect([utf8Prefix('a€b', 3), utf8Prefix('a€b', 4), utf8Suffix('a€b', 3), utf8Suffix('a🦊', 4)]).toEqual(['a', 'a€', 'b', '🦊'])
})

/**
 * The option is forced on because it defaults to true only on Windows.
 */
const shown = (text: string) => maskCredentials(filterShellOutput(text, { rewriteSeparators: true }))
// Rows with the same text twice hold placeholders or names that must stay unmasked. `max_tokens=5`
// stays because "token" isn't directly before the "=".
test.each([
  ['git clone https://sam:p@ss@example.com/x', 'git clone https://***@example.com/x'],
  ['see https://example.com/, mail sam@example.com', 'see https://example.com/, mail sam@example.com'],
  ['GITHUB_TOKEN=ghp_1 --password="two words" &api_key=k&a=1', 'GITHUB_TOKEN=*** --password=*** &api_key=***&a=1'],
  ['password=secret token=a.b.c1 secret=$ecret1 api_key=Key', 'password=*** token=*** secret=*** api_key=***'],
  ...[
    'def connect(password=None, token=self.access_token, secret=get_secret("x"), api_key=os.environ["K"], password=password):',
    '<Login token={token} password={form.password}/> TOKEN=$TOKEN api_key="${API_KEY}" SECRET=$(cat file) `?token=${token}`',
  ].map((code) => [code, code]),
  ['PWD=/home/sam if token==other max_tokens=5', 'PWD=/home/sam if token==other max_tokens=5'],
  [
    String.raw`in C:\Work\a.txt and C:\Program Files\Git\ or C:\ , not \d+ http://x`,
    String.raw`in /c/Work/a.txt and /c/Program Files/Git or /c , not \d+ http://x`,
  ],
  ['one\nDebugger attached.\ntwo', 'one\ntwo'],
])('%j is shown as %j', (text, expected) => expect(shown(text)).toBe(expected))

test('filtering a huge line takes time in proportion to its length', () => {
  const start = workedMs()
  // Each part repeats the start of a pattern, which becomes quadratic if every position scans the
  // rest again.
  for (const part of ['a', 'a-', 'token', '://', 'C:/', 'token=']) shown(part.repeat(200_000))
  expect(workedMs() - start).toBeLessThan(3000)
})

test('a character that arrives byte by byte is shown once, complete', () => {
  const decoder = new DisplayDecoder()
  expect([...Buffer.from('€')].map((byte) => decoder.write(Uint8Array.of(byte)))).toEqual(['', '', '€'])
  decoder.write(Uint8Array.of(0xe2))
  expect(decoder.end()).toBe('\ufffd')
})

test('complete lines are passed on as they arrive, long ones in pieces, and unfinished ones after a while', async () => {
  const pieces: string[] = []
  const lines = new LineForwarder((text) => void pieces.push(text))
  await lines.write(Buffer.from('a\nb\npass'))
  await lines.write(Buffer.from('word=x\nc'))
  expect(pieces).toEqual(['a\nb\n', 'password=x\n'])
  // These are 131,072 bytes. After the held "c", the first piece ends at 65,535, because another
  // "é" would exceed the limit.
  const long = 'é'.repeat(MAX_PARTIAL_LINE_BYTES)
  await lines.write(Buffer.from(long))
  await lines.write(Buffer.from('\nGo on? '))
  expect(pieces.slice(2).join('')).toBe(`c${long}\n`)
  expect(Math.max(...pieces.map((piece) => Buffer.byteLength(piece)))).toBeLessThanOrEqual(MAX_PARTIAL_LINE_BYTES)
  // No line break follows the question, so only the timer can send it.
  await expect.poll(() => pieces.at(-1)).toBe('Go on? ')
  await lines.write(Buffer.from('end'))
  await lines.end()
  expect(pieces.at(-1)).toBe('end')
})
