/*
 * Opens one scene in a browser page for both tests. The first types markup into the scene's field
 * and compares what ends up in the document with what should be left of it. The second asks the
 * same page to start workers from addresses that aren't the app's own. The scene hands its text to
 * `innerHTML` as it is, so the differences come from the page and not from the scene.
 */
import { expect, test } from 'vitest'
import { openScene } from '../../../../tests/browser/open-scene.ts'

test('markup given as text loses everything that could act', async () => {
  const page = await openScene(import.meta.url, 'MarkupFromText', { expectedErrors: /event handler|Content Security Policy/i })
  // Filling replaces the former text, so no case sees the markup of the one before. The result is
  // read back as the browser serialises it.
  const shown = async (markup: string) => {
    await page.getByLabel('Markup').fill(markup)
    return page.getByTestId('result').innerHTML()
  }
  // Each pair holds the input and what must remain. Harmless attributes stay where only a handler
  // goes, and the last pair must come through unchanged.
  for (const [markup, left] of [
    ['<b>a</b><script>document.title = "taken"</script>', '<b>a</b>'],
    ['<img alt="a" src="data:," onerror="document.title = \'taken\'">', '<img alt="a" src="data:,">'],
    ['<a href="javascript:document.title=1">a</a>', '<a>a</a>'],
    ['<iframe src="https://example.com"></iframe><controlledframe src="https://example.com"></controlledframe>b', 'b'],
    ['<svg><foreignObject><p>in a diagram</p></foreignObject></svg>', '<svg><foreignObject><p>in a diagram</p></foreignObject></svg>'],
  ])
    expect(await shown(markup)).toBe(left)
  // The script and the image's handler would each have set the title to "taken".
  expect(await page.title()).toBe('Scene')
})

test('scripts and workers can only be loaded from the app', async () => {
  const page = await openScene(import.meta.url, 'MarkupFromText', { expectedErrors: /./ })
  const refused = await page.evaluate(() =>
    ['data:text/javascript,1', URL.createObjectURL(new Blob(['1'])), 'https://example.com/a.js'].map((address) => {
      try {
        // Only a constructor that throws counts as refused. A worker that is created and fails
        // later, through its error event, would give false.
        new Worker(address)
        return false
      } catch {
        return true
      }
    }),
  )
  expect(refused).toEqual([true, true, true])
})
