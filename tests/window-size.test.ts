import { readFileSync, statSync } from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { builtInterface } from '../main/app/launch/own-files.ts'

const MAIN = path.resolve(import.meta.dirname, '../dist/main')
/** Each additional 100 KB delays the first picture by about a twentieth. */
const MOST_BYTES = 2_015_000
/** The window’s page comes from the process that reads all this at the same time. */
const MOST_MAIN_BYTES = 6_000_000

test('a window’s first picture waits for no more than it needs', () => {
  const { interfaceFolder, page: name = '' } = builtInterface()
  const page = readFileSync(path.join(interfaceFolder, name), 'utf8')
  const scripts = Array.from(page.matchAll(/<script [^>]*src="([^"]+)"/g), ([, file]) => file)
  expect(scripts.length).toBeGreaterThan(1)
  const sizes = Object.fromEntries(scripts.map((file) => [file, statSync(path.join(interfaceFolder, file)).size]))
  const whole = Object.values(sizes).reduce((sum, size) => sum + size, page.length)
  // Load what isn't in the first picture with `late()` or `whenShown()`.
  expect({ ...sizes, whole }).toSatisfy(() => whole < MOST_BYTES)
})

test('the app’s start reads no more than it needs', () => {
  const files = new Set(['main.js'])
  // The loop also visits what is added on the way: what a file imports, and the two later steps of the start.
  for (const file of files)
    for (const [, name, step] of readFileSync(path.join(MAIN, file), 'utf8').matchAll(
      /^(?:import|export) (?:[^"]* from )?"\.\/([^"]+)";$|import\("\.\/((?:start-)?app-[\w-]{8}\.js)"\)/gm,
    ))
      files.add(name ?? step)
  const sizes = Object.fromEntries(Array.from(files, (file) => [file, statSync(path.join(MAIN, file)).size]))
  const whole = Object.values(sizes).reduce((sum, size) => sum + size, 0)
  // A library that only some work needs, such as `ai`, comes with an `import()` there.
  expect({ ...sizes, whole }).toSatisfy(() => whole < MOST_MAIN_BYTES)
})
