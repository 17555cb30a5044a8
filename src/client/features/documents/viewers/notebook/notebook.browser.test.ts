/*
 * Drives the notebook scene in a browser. `openNotebook` answers requests from the `text` that
 * `write` stored last, and each `write` makes the scene open a new address. `write` resolves once
 * the scene has taken the address, not once the notebook is read, so the tests wait for something
 * visible before they check anything.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { sharedScene, type SceneOptions } from '../../../../../../tests/browser/open-scene.ts'

declare global {
  interface Window {
    openNotebook: (url: string) => void
  }
}
const DOT = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg=='
/**
 * These helpers build raw notebook JSON, as it stands in a file, so the tests cover the parsing as
 * well as the drawing.
 */
const code = (source: string, ...outputs: object[]) => ({ cell_type: 'code', execution_count: 1, source, outputs })
const markdown = (source: string, more = {}) => ({ cell_type: 'markdown', source, ...more })
const shows = (data: object) => ({ output_type: 'display_data', data })
const prints = (text: string, name = 'stdout') => ({ output_type: 'stream', name, text })

/** Each version has a new address. */
let version = 0

async function openNotebook(options?: SceneOptions) {
  const page = await sharedScene(import.meta.url, 'Notebook', options)
  let text = ''
  // The handler reads `text` when a request arrives, so a late request for an earlier version gets
  // the newest text.
  await page.route('https://files.test/**', (route) => route.fulfill({ body: text, headers: { 'access-control-allow-origin': '*' } }))
  return {
    page,
    // A string is served as it is, which allows broken JSON. A list is wrapped without metadata,
    // so its language falls back to `python`.
    write: (content: string | readonly object[]) => {
      text = typeof content === 'string' ? content : JSON.stringify({ cells: content })
      // `text` has to be set first, as the new address can be fetched at once. The address must
      // differ each time, because React ignores a state change to an equal value.
      return page.evaluate((url) => window.openNotebook(url), `https://files.test/at/computer-file/tour/notes/a.ipynb?version=${++version}`)
    },
  }
}
const cells = (page: Page) => page.getByRole('region', { name: 'Cells' })

test('a hostile notebook requests nothing, runs nothing and shows no other file', async () => {
  // The browser reports event handlers even in markup that is only parsed.
  const { page, write } = await openNotebook({ expectedErrors: /inline event handler/ })
  // Each address below ends in a character of its own, so an unexpected request tells which piece
  // of markup made it.
  const evil = 'https://evil.test'
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" width="40" height="20" onload="taken=1"><image href="${evil}/1"/><script>taken=1</script></svg>`
  // Browsers ignore the space before `data:`, so that picture counts as a valid one and is
  // expected to appear.
  const html = `<script>taken=1</script><style>@import "${evil}/2"; td { background: url(${evil}/3) }</style><meta http-equiv="refresh" content="0;${evil}/4">
    <link rel="stylesheet" href="${evil}/5"><img src="${evil}/6" onerror="taken=1"><img src="secret.png"><img src=" data:image/png;base64,${DOT}" alt="dot">
    <iframe src="${evil}/7"></iframe><object data="${evil}/8"></object><video src="${evil}/9"></video><controlledframe src="${evil}/a"></controlledframe>
    <p onclick="taken=1" style="background: url(${evil}/b)">Kept <a href="javascript:taken=1">words</a> and <a href="${evil}/c">a page</a></p>
    <form action="${evil}/d"><input autofocus onfocus="taken=1"></form><div hidden>unseen</div>${svg}
    <table><tr><td colspan="2" background="${evil}/e">wide</td></tr></table>`
  const asked: string[] = []
  // Listening has to begin before the write, or requests made by the first draw would be missed.
  page.on('request', (request) => asked.push(request.url()))
  // The same HTML goes through both a markdown cell and a code output. The attachment offers two
  // types, of which just the picture may be used. The LaTeX starts with `$`, so it is drawn as a
  // formula and not as plain text.
  await write([
    markdown(`![a](${evil}/f) ![b](secret.png) ![c](file:///secret.png) <img src="${evil}/g"> [site](${evil}/h) ${html}`),
    markdown('![d](attachment:x)', { attachments: { x: { 'text/html': '<script>', 'image/svg+xml': btoa(svg) } } }),
    code('', shows({ 'text/html': html }), shows({ 'image/svg+xml': svg }), shows({ 'application/javascript': 'taken=1' })),
    code('', shows({ 'text/latex': `$\\includegraphics{${evil}/i} \\href{javascript:taken=1}{x}$` })),
  ])
  const table = cells(page).getByRole('cell', { name: 'wide' }).last()
  await table.waitFor()
  // There is no event for a request that doesn't happen, so this leaves half a second for one to
  // show up.
  await page.waitForTimeout(500)
  expect(asked.filter((url) => /evil|secret/.test(url))).toEqual([])
  // Every script and handler above would create the global `taken` if it ran.
  expect(await page.evaluate(() => 'taken' in window)).toBe(false)
  // `background` must be gone. `rowspan` isn't in the source, but the drawn cell carries it.
  expect(await table.evaluate((cell: HTMLTableCellElement) => cell.getAttributeNames())).toEqual(['colspan', 'rowspan'])
  const output = cells(page).locator('[data-cell=code]').first()
  expect(await output.getByRole('link').evaluateAll((links) => links.map((link) => link.textContent))).toEqual(['a page'])
  // In order: the data picture, the SVG within the HTML and the SVG output, whose markup declares
  // a width of 40. A picture that failed to load would report 0.
  expect(await output.locator('img').evaluateAll((all) => all.map((one) => (one as HTMLImageElement).naturalWidth))).toEqual([1, 40, 40])
  expect(await output.textContent()).not.toContain('unseen')
})

test('a notebook that keeps being rewritten stays at the reader’s position, even if it was read half written', async () => {
  const { page, write } = await openNotebook()
  const lines = (count: number) => `${'step\n'.repeat(count)}`
  // Each version adds a cell at the top and a line to the outputs of the first 20 code cells, so
  // everything that grows is above `cell(50)`. That cell moves from index 51 to 52 between the
  // first two versions and keeps its id `c50`.
  const version = (steps: number) => [
    ...Array.from({ length: steps }, (_, index) => ({ ...markdown(`New ${index}`), id: `new${index}` })),
    ...Array.from({ length: 60 }, (_, index) => ({ ...code(`cell(${index})`, prints(lines(index < 20 ? steps : 3))), id: `c${index}` })),
  ]
  await write(version(1))
  const read = page.getByText('cell(50)', { exact: true })
  // This cell lies beyond the first run of 40, so the call also waits until a later run has drawn
  // it.
  await read.scrollIntoViewIfNeeded()
  const place = async () => Math.round((await read.boundingBox())!.y)
  const before = await place()
  // The mark sits on the DOM element itself and would be lost if the cell were mounted anew.
  await read.evaluate((element) => Object.assign(element, { isSame: true }))
  for (let steps = 2; steps < 12; steps++) {
    await write(version(steps))
    // Versions 3, 6 and 9 are followed by a copy without its last 40 characters, which isn't valid
    // JSON.
    if (steps % 3 === 0) await write(JSON.stringify({ cells: version(steps) }).slice(0, -40))
    await page.waitForTimeout(50)
  }
  // `New 10` first exists in version 11, the last one of the loop.
  await page.getByText('New 10', { exact: true }).waitFor({ state: 'attached' })
  // If another program keeps writing, this can happen again and again.
  for (let time = 0; time < 10; time++) {
    await write('{"cells": [')
    await page.waitForTimeout(400)
  }
  await write(version(12))
  await page.getByText('New 11', { exact: true }).waitFor({ state: 'attached' })
  expect(Math.abs((await place()) - before)).toBeLessThan(3)
  expect(await read.evaluate((element) => 'isSame' in element)).toBe(true)
})

test('two thousand cells open at the top, are only highlighted near the view, and can all be searched', async () => {
  const { page, write } = await openNotebook()
  // Every twentieth cell is a heading, which makes 100 headings and 1900 code cells.
  await write(Array.from({ length: 2000 }, (_, index) => (index % 20 ? code(`total = ${index}`) : markdown(`## Part ${index}`))))
  await page.getByText('Part 0').waitFor()
  const coloured = () => page.locator('.code-highlight:has([class^=syntax])').count()
  await expect.poll(coloured).toBeGreaterThan(3)
  // With runs of 40, the last cell appears in the fiftieth run, hence the long timeout.
  await page.locator('[data-cell]:nth-child(2000)').waitFor({ state: 'attached', timeout: 40_000 })
  // By now all the code cells are mounted, so a low count shows that highlighting doesn't follow
  // from mounting.
  expect(await coloured()).toBeLessThan(60)
  await page.getByRole('button', { name: 'Find' }).click()
  await page.getByRole('textbox', { name: 'Find in this document' }).fill('total = 1777')
  await page.getByText('1 of 1').waitFor()
  const found = page.locator('.code-highlight', { hasText: 'total = 1777' })
  await expect.poll(() => found.locator('[class^=syntax]').count()).toBeGreaterThan(0)
  // The match is far down the notebook, so a small offset means that the search has scrolled to
  // it.
  expect((await found.boundingBox())!.y).toBeLessThan(800)
})

test('an empty notebook says so, and a damaged one shows the card of an unsupported file', async () => {
  const { page, write } = await openNotebook({ expectedErrors: /JSON/ })
  await write([])
  const shown = page.locator('[data-find-surface]')
  await expect.poll(() => shown.textContent()).toContain('This notebook is empty.')
  await write('{"cells": [')
  // The whole text has to match, so the toolbar must be gone too.
  await expect.poll(() => shown.textContent(), { timeout: 10_000 }).toBe('Not shown')
  // A new address changes the scene's `resetKey`, which lets the viewer return after a failure.
  await write([markdown('Whole again')])
  await expect.poll(() => shown.textContent()).toContain('Whole again')
})

test('a notebook’s links to files are relative to its folder', async () => {
  const { page, write } = await openNotebook()
  await write([markdown('[costs](../all%20costs.csv) [coaches](data/coaches.csv) [all](/desk/all.csv)')])
  await cells(page).getByText('coaches').waitFor()
  // The notebook is at `/tour/notes/a.ipynb`, so `..` leads to `/tour`, and `%20` is decoded. A
  // path with a leading slash ignores the folder.
  await expect
    .poll(() => page.evaluate(() => (window as unknown as { linkedPaths: () => string[] }).linkedPaths()))
    .toEqual(['/tour/all costs.csv', '/tour/notes/data/coaches.csv', '/desk/all.csv'])
})

test('in a narrow notebook, the counters leave their space to the cells', async () => {
  const { page, write } = await openNotebook({ size: { height: 600, width: 700 } })
  await write([code('a'), { ...code('b'), execution_count: null }])
  await expect.poll(() => page.getByText(/^In \[/).allTextContents()).toEqual(['In [1]:', 'In [ ]:'])
  await page.setViewportSize({ height: 600, width: 500 })
  await expect.poll(() => page.getByText('In [1]:').isVisible()).toBe(false)
})

test('code, its output and notes can be selected', async () => {
  const { page, write } = await openNotebook()
  await write([markdown('Six cellos'), code('print(6)', prints('six basses'))])
  for (const words of ['Six cellos', 'print(6)', 'six basses']) {
    // The scene turns selection off around the viewer, so the cells have to turn it on again.
    // Three clicks select a whole line or paragraph, possibly with its line break, hence the
    // `trim`.
    await cells(page).getByText(words).click({ clickCount: 3 })
    expect(await page.evaluate(() => getSelection()?.toString().trim())).toBe(words)
  }
})
