import { expect, test } from 'vitest'
import { openScene } from '../../../../../../tests/browser/open-scene.ts'
import { pdfOf, UNCOPYABLE_PDF } from './pdf-file.fixture.ts'

test('a PDF is drawn and searched with only the app’s own files, and its next version opens on the same page at the same zoom', async () => {
  const page = await openScene(import.meta.url, 'Pdfs')
  const outside: string[] = []
  page.on('request', (request) => {
    if (!/^(?:blob:|data:|http:\/\/127\.0\.0\.1)/.test(request.url())) outside.push(new URL(request.url()).host)
  })
  const lines = Array.from({ length: 60 }, (_, index) => `This is leaf ${index + 1}`)
  await page.route('https://files.test/*', (route) =>
    route.fulfill({ body: pdfOf(lines), contentType: 'application/pdf', headers: { 'access-control-allow-origin': '*' } }),
  )
  const open = (name: string) =>
    page.evaluate((url) => (window as unknown as { openPdf(url: string): void }).openPdf(url), `https://files.test/${name}`)
  await open('one.pdf')
  await page.getByText('Page 1 of 60').waitFor()
  await page.getByRole('button', { name: 'Find' }).click()
  await page.getByLabel('Find in this document').fill('leaf 41')
  await page.getByText('1 of 1', { exact: true }).waitFor()
  await page.getByText('Page 41 of 60').waitFor()

  // Copies the whole text, however long it is.
  await page.evaluate(() => {
    const copies = Object.assign(window, { copies: [] as string[] }).copies
    Object.defineProperty(navigator, 'clipboard', {
      value: { write: async ([item]: ClipboardItem[]) => void copies.push(await (await item.getType('text/plain')).text()) },
    })
  })
  await page.locator('[data-pdf-page-index="40"]').click()
  await page.keyboard.press('Control+a')
  await expect
    .poll(async () => {
      await page.keyboard.press('Control+c')
      return page.evaluate(() => (window as unknown as { copies: string[] }).copies.at(-1)?.split('\n'))
    })
    .toEqual(lines)

  await page.getByRole('button', { name: 'Show thumbnails' }).click()
  const readout = () => page.getByRole('button', { name: /^Zoom level/ }).getAttribute('aria-label')
  for (let steps = 0; steps < 3; steps++) await page.getByRole('button', { name: 'Zoom out' }).click()
  const zoom = await readout()
  lines.pop()
  await open('two.pdf')
  await page.getByText('Page 41 of 59').waitFor()
  await page.getByRole('button', { name: 'Hide thumbnails' }).waitFor()
  await expect.poll(readout).toBe(zoom)
  expect(new Set(outside)).toEqual(new Set(['files.test']))
})

test('after a page that is too large to draw, the next PDF opens normally, and a right-click keeps the selection', async () => {
  const page = await openScene(import.meta.url, 'Pdfs')
  const open = (lines: string[], size?: string) =>
    page.evaluate(
      (url) => (window as unknown as { openPdf(url: string): void }).openPdf(url),
      `data:application/pdf;base64,${btoa(pdfOf(lines, { size }))}`,
    )
  await open(['As wide as a town'], '2000000 2000000')
  await page.getByText('Page 1 of 1').waitFor()
  await page.locator('[data-pdf-page-index]').waitFor()
  await open(['one', 'two'])
  await page.getByText('Page 1 of 2').waitFor()
  await expect.poll(() => page.locator('[data-pdf-page-index="1"] img').count()).toBeGreaterThan(0)

  // The context menu is about the selection, which doesn't change.
  const leaf = page.locator('[data-pdf-page-index="0"]')
  // The file before it leaves a moment later.
  await expect.poll(() => leaf.count()).toBe(1)
  const canCopy = () => leaf.evaluate((element) => !element.dispatchEvent(new Event('beforecopy', { bubbles: true, cancelable: true })))
  expect(await canCopy()).toBe(false)
  await leaf.click()
  await page.keyboard.press('Control+a')
  await expect.poll(canCopy).toBe(true)
  await leaf.click({ button: 'right' })
  expect(await canCopy()).toBe(true)
})

test.each(['Square', 'Widget'] as const)('a %s that lies over a page, as notes and filled-in fields do, is drawn', async (kind) => {
  const page = await openScene(import.meta.url, 'Pdfs')
  const file = pdfOf(['Name:'], { over: { kind, drawing: '1 0 0 rg 0 0 600 400 re f' } })
  await page.evaluate(
    (url) => (window as unknown as { openPdf(url: string): void }).openPdf(url),
    `data:application/pdf;base64,${btoa(file)}`,
  )
  const colorAtFoot = () =>
    page.evaluate(async () => {
      const image = document.querySelector<HTMLImageElement>('[data-pdf-page-index="0"] img')
      if (!image?.naturalWidth) return undefined
      const context = new OffscreenCanvas(1, 1).getContext('2d')!
      context.drawImage(image, image.naturalWidth / 2, image.naturalHeight - 9, 1, 1, 0, 0, 1, 1)
      return Array.from(context.getImageData(0, 0, 1, 1).data)
    })
  await expect.poll(colorAtFoot).toEqual([255, 0, 0, 255])
})

test('a page that lies on its side in the file is shown as the file says', async () => {
  const page = await openScene(import.meta.url, 'Pdfs')
  // At the top of the file's page, which is on the right once it is turned.
  const file = pdfOf(['Name:'], { over: { kind: 'Square', drawing: '1 0 0 rg 0 400 600 400 re f' }, turn: 90 })
  await page.evaluate(
    (url) => (window as unknown as { openPdf(url: string): void }).openPdf(url),
    `data:application/pdf;base64,${btoa(file)}`,
  )
  const drawn = () =>
    page.evaluate(() => {
      const image = document.querySelector<HTMLImageElement>('[data-pdf-page-index="0"] img')
      if (!image?.naturalWidth) return undefined
      const { height, width } = image.getBoundingClientRect()
      const context = new OffscreenCanvas(2, 1).getContext('2d')!
      context.drawImage(image, 0, 0, 2, 1)
      const isRed = (x: number) => context.getImageData(x, 0, 1, 1).data[1]! < 128
      return { isRed: [isRed(0), isRed(1)], shape: (width / height).toFixed(2) }
    })
  await expect.poll(drawn).toEqual({ isRed: [false, true], shape: '1.33' })
})

test.each([
  ['Times', '/Subtype /Type1 /BaseFont /Times-Roman', 'minimum', 133],
  ['Helvetica', '/Subtype /Type1 /BaseFont /Helvetica', 'minimum', 135],
  ['Courier', '/Subtype /Type1 /BaseFont /Courier-Bold', 'minimum', 140],
  ['Times with a Russian letter', '/Subtype /Type1 /BaseFont /Times-Roman /Encoding << /Differences [1 /afii10097] >>', 'minim\\001', 113],
  [
    'Arial with numbers for letters',
    '/Subtype /Type0 /BaseFont /Arial-ItalicMT /Encoding /Identity-H /DescendantFonts [<< /Type /Font /Subtype /CIDFontType2 /BaseFont /Arial-ItalicMT /CIDSystemInfo << /Registry (Adobe) /Ordering (Identity) /Supplement 0 >> >>]',
    '\\000O',
    46,
  ],
])('text in a font that a PDF doesn’t bring along is as wide as it should be: %s', async (_name, font, line, end) => {
  const page = await openScene(import.meta.url, 'Pdfs')
  await page.evaluate(
    (url) => (window as unknown as { openPdf(url: string): void }).openPdf(url),
    `data:application/pdf;base64,${btoa(pdfOf([line], { font }))}`,
  )
  const endOfText = () =>
    page.evaluate(async () => {
      const image = document.querySelector<HTMLImageElement>('[data-pdf-page-index="0"] img')
      if (!image?.naturalWidth) return undefined
      const context = new OffscreenCanvas(600, 800).getContext('2d')!
      context.drawImage(image, 0, 0, 600, 800)
      const { data } = context.getImageData(0, 0, 600, 800)
      return Math.max(...Array.from({ length: 600 * 800 }, (__, at) => (data[at * 4]! < 128 ? at % 600 : 0)).filter(Boolean))
    })
  await expect.poll(endOfText).toBeGreaterThan(end - 2)
  expect(await endOfText()).toBeLessThan(end + 2)
})

test('a PDF that forbids copying says so', async () => {
  const page = await openScene(import.meta.url, 'Pdfs')
  await page.evaluate(
    (url) => (window as unknown as { openPdf(url: string): void }).openPdf(url),
    `data:application/pdf;base64,${UNCOPYABLE_PDF}`,
  )
  await page.locator('[data-pdf-page-index="0"]').click()
  await page.keyboard.press('Control+a')
  await expect
    .poll(async () => {
      await page.keyboard.press('Control+c')
      return page.getByText('This PDF doesn’t allow copying').count()
    })
    .toBeGreaterThan(0)
})

test.each([
  ['no PDF', 'nothing'],
  ['a PDF without pages', pdfOf([])],
])('%s shows an explanation', async (_name, file) => {
  const page = await openScene(import.meta.url, 'Pdfs', { expectedErrors: /PdfOpenError|could not be opened/ })
  const url = `data:application/pdf;base64,${btoa(file)}`
  await page.evaluate((address) => (window as unknown as { openPdf(url: string): void }).openPdf(address), url)
  expect(await page.getByRole('alert').textContent()).toBe('Preview unavailable in Tesselwick')
})

test('a link in a PDF’s table of contents leads to its heading', async () => {
  const page = await openScene(import.meta.url, 'Pdfs')
  const lines = Array.from({ length: 30 }, (_, index) => `This is leaf ${index + 1}`)
  const body = pdfOf(lines, { over: { kind: 'Link', drawing: '', to: 20 } })
  await page.route('https://files.test/*', (route) =>
    route.fulfill({ body, contentType: 'application/pdf', headers: { 'access-control-allow-origin': '*' } }),
  )
  await page.evaluate(() => (window as unknown as { openPdf(url: string): void }).openPdf('https://files.test/contents.pdf'))
  await page.getByRole('button', { name: 'Go to page 21' }).first().click()
  const top = (await page.getByRole('region', { name: 'Pages' }).boundingBox())!.y
  const leaf = page.locator('[data-pdf-page-index="20"]')
  // The heading is in the middle of its page.
  await expect
    .poll(async () => {
      const { height, y } = (await leaf.boundingBox())!
      return Math.abs(y + height / 2 - top)
    })
    .toBeLessThan(4)
  // The keys go on scrolling, although the link is no longer drawn.
  expect(await page.locator(':focus').evaluateAll((focused) => focused.map((element) => element.scrollTop > 0))).toEqual([true])
})
