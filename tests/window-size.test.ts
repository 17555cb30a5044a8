import { readFileSync, statSync } from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'

const CLIENT = path.resolve(import.meta.dirname, '../dist/client')
/** Each additional 100 KB delays the first picture by about a twentieth. */
const MOST_BYTES = 1_980_000

test('a window’s first picture waits for no more than it needs', () => {
  const page = readFileSync(path.join(CLIENT, 'index.html'), 'utf8')
  const scripts = Array.from(page.matchAll(/<script [^>]*src="([^"]+)"/g), ([, file]) => file)
  expect(scripts.length).toBeGreaterThan(1)
  const sizes = Object.fromEntries(scripts.map((file) => [file, statSync(path.join(CLIENT, file)).size]))
  const whole = Object.values(sizes).reduce((sum, size) => sum + size, page.length)
  // Load what isn't in the first picture with `late()` or `whenShown()`.
  expect({ ...sizes, whole }).toSatisfy(() => whole < MOST_BYTES)
})
