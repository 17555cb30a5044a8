// What a reply costs the window while it arrives, and what opening long code costs.
process.env.NODE_ENV = 'production'
import { chromium } from 'playwright-core'
import type { TestProject } from 'vitest/node'
import { measure } from '../../../../tests/bench/measure.ts'
import type { BenchText } from './markdown.bench-scenes.tsx'

/**
 * Imported here and not above, because static imports run before `NODE_ENV` is set.
 */
const { default: serveScenes } = await import('../../../../tests/browser/serve-scenes.ts')
let scenes = { address: '', browser: '' }
/**
 * The server hands over its addresses by calling `provide`, the only part of a test project that
 * it gets here. This must have happened before the next line reads `scenes.browser`.
 */
const stop = await serveScenes({ provide: (_: string, value: typeof scenes) => (scenes = value) } as unknown as TestProject)
const browser = await chromium.connect(scenes.browser)
// Without animations, because the reply arrives many times faster than it could be read, and they would pile up.
const page = await browser.newPage({ reducedMotion: 'reduce' })
const file = 'src/client/common/markdown/markdown.bench-scenes.tsx'
const open = async (name: string) => {
  await page.goto(`${scenes.address}/scene?${new URLSearchParams({ file, name, theme: 'light' })}`)
  // Waits for attached and not for visible elements, since a scene that starts with an empty text
  // may have no size.
  await page.waitForSelector('html[data-staged] #root > *', { state: 'attached' })
}
type Bench = { stream(from: number, to: number, kind?: BenchText): Promise<number>; code(highlighted: boolean): Promise<number> }
/**
 * The function travels to the page as source text, so it can't use variables from this file. That
 * is why `kind` is passed as an argument. Without a kind, the call ends in `undefined`, and
 * `stream` falls back to the reply.
 */
const run = (work: (bench: Bench, kind?: BenchText) => Promise<number>, kind?: BenchText) =>
  page.evaluate(`(${String(work)})(window.bench, ${JSON.stringify(kind)})`) as Promise<number>

try {
  await open('StreamBench')
  await measure({
    name: 'one of 2,000 pieces late in a reply of 200 KB, against one at its beginning',
    // The mean of pieces 1801 to 1900, each drawn on top of about 180,000 characters or more.
    ours: () => run((bench) => bench.stream(1800, 1900)),
    floor: () => run((bench) => bench.stream(0, 100)),
    atMost: 3,
    runs: 3,
  })
  await measure({
    name: 'the same for the last pieces, with the definitions that a hundred sections name',
    // The definitions stand at the very end, so only these pieces bring them in.
    ours: () => run((bench) => bench.stream(1900, 2000)),
    floor: () => run((bench) => bench.stream(0, 100)),
    atMost: 6,
    runs: 2,
  })
  for (const kind of ['list', 'table', 'quote'] as const)
    await measure({
      name: `one of 2,000 pieces late in one ${kind} of a thousand parts, against one at its beginning`,
      ours: () => run((bench, text) => bench.stream(1800, 1900, text), kind),
      floor: () => run((bench, text) => bench.stream(0, 100, text), kind),
      // The browser lays out all rows of a table again whenever one is added.
      atMost: kind === 'table' ? 8 : 4,
      runs: 2,
    })
  // Loading another scene replaces `window.bench`, which now has `code` but no `stream`.
  await open('CodeBench')
  await measure({
    name: 'opening 10,000 lines of code, against the same as plain text',
    ours: () => run((bench) => bench.code(true)),
    floor: () => run((bench) => bench.code(false)),
    atMost: 5,
    runs: 5,
  })
} finally {
  await browser.close()
  await stop()
}
