// How long it takes from a click until a document's first page appears, compared with the library alone.
process.env.NODE_ENV = 'production'
import { chromium } from 'playwright-core'
import type { TestProject } from 'vitest/node'
import { measure } from '../../../../../tests/bench/measure.ts'
import { presentation, WORD_PAGE_BREAK, wordFile, wordParagraph, workbook } from './office-file.fixture.ts'
import { pdfOf } from './pdf/pdf-file.fixture.ts'

/**
 * Static imports are evaluated before the assignment to `NODE_ENV` above, while this one runs
 * after it.
 */
const { default: serveScenes } = await import('../../../../../tests/browser/serve-scenes.ts')
let scenes = { address: '', browser: '' }
/**
 * Of a test project, this object has just the `provide` method, which stores the given value in
 * `scenes`. The next line needs it to be filled.
 */
const stop = await serveScenes({ provide: (_: string, value: typeof scenes) => (scenes = value) } as unknown as TestProject)
const browser = await chromium.connect(scenes.browser)

/**
 * `leaves(2)` gives "This is leaf 1" and "This is leaf 2". The scene recognizes a drawn page by
 * "leaf 1", so the wording has to agree.
 */
const leaves = (count: number) => Array.from({ length: count }, (_, index) => `This is leaf ${index + 1}`)
/**
 * The files are made before any timing starts, so making them isn't measured.
 */
const DOCUMENTS = [
  {
    kind: 'docx',
    name: 'a Word file of 60 pages',
    url: await wordFile(
      leaves(60)
        .map((line) => wordParagraph(`${line}. `.repeat(20)).repeat(8))
        .join(WORD_PAGE_BREAK),
    ),
  },
  { kind: 'pdf', name: 'a PDF of 800 pages', url: `data:application/pdf;base64,${btoa(pdfOf(leaves(800)))}` },
  { kind: 'pptx', name: 'a presentation of 40 slides', url: await presentation(leaves(40)) },
  { kind: 'xlsx', name: 'a workbook of 20,000 rows', url: await workbook({ Rows: leaves(20_000).map((line, index) => [line, index]) }) },
]

try {
  const page = await browser.newPage()
  await page.goto(
    `${scenes.address}/scene?${new URLSearchParams({ file: 'src/client/features/documents/viewers/documents.bench-scenes.tsx', name: 'Documents', theme: 'light' })}`,
  )
  await page.getByText('Ready').waitFor()
  for (const { kind, name, url } of DOCUMENTS) {
    // Returns a function, so that each call takes a new measurement in the page. `JSON.stringify`
    // turns the values into quoted literals for the evaluated code.
    const time = (side: string) => () =>
      page.evaluate<number>(`timeToFirstPage(${JSON.stringify(side)}, '${kind}', ${JSON.stringify(url)})`)
    await measure({ name: `click to first page: ${name}`, ours: time('viewer'), floor: time('library'), atMost: 4, runs: 5 })
  }
} finally {
  // Runs after a failed measurement too, since the browser and the server would otherwise stay
  // open.
  await browser.close()
  await stop()
}
