/*
 * Drives the archive viewer in a browser with the keyboard, then replaces the archive under it.
 * `show` builds a zip in memory and gives the scene a new address, and the route answers the
 * viewer's requests from those bytes. The steps depend on each other: each starts from the open
 * folders and the active row that the one before left.
 */
import { TextReader, Uint8ArrayWriter, ZipWriter } from '@zip.js/zip.js'
import { expect, test } from 'vitest'
import { openScene } from '../../../../../../tests/browser/open-scene.ts'

declare global {
  interface Window {
    openArchive: (url: string) => void
  }
}

test('an archive can be browsed by keyboard, and keeps its open folders while it is rewritten', async () => {
  const page = await openScene(import.meta.url, 'Archive')
  let bytes = Buffer.alloc(0)
  await page.route('https://files.test/**', (route) => {
    // The last byte of a range is included, while `subarray` stops before its end, hence the 1
    // added below.
    const [, start, end] = /(\d+)-(\d+)/.exec(route.request().headers().range ?? '') ?? []
    const headers = { 'access-control-allow-headers': 'range', 'access-control-allow-origin': '*', 'access-control-expose-headers': '*' }
    if (start === undefined) return route.fulfill({ body: bytes, headers: { ...headers, 'content-length': String(bytes.length) } })
    return route.fulfill({ body: bytes.subarray(Number(start), Number(end) + 1), headers, status: 206 })
  })
  const show = async (version: number, ...names: string[]) => {
    const writer = new ZipWriter(new Uint8ArrayWriter(), { level: 0 })
    for (const name of names) await writer.add(name, new TextReader(name))
    // If an archive contains a file twice, it is listed twice. The second name had the same length.
    bytes = Buffer.from(
      Buffer.from(await writer.close())
        .toString('latin1')
        .replaceAll('twin.txt', 'same.txt'),
      'latin1',
    )
    // The changed version makes a new address and so a new query key; with the old one the viewer
    // wouldn't read again.
    await page.evaluate((url) => window.openArchive(url), `https://files.test/a.zip?version=${version}`)
  }
  const tree = page.getByRole('tree')
  const rows = () => tree.getByRole('treeitem').evaluateAll((all) => all.map((row) => row.querySelector('[title]')?.textContent))
  // Joined, so that two selected rows would show up as two names and fail the comparison.
  const active = async () => (await tree.locator('[aria-selected=true] [title]').allTextContents()).join()

  await show(1, 'letters/a.txt', 'letters/b.txt', 'same.txt', 'twin.txt')
  await expect.poll(rows).toEqual(['letters', 'same.txt', 'same.txt'])
  await tree.focus()
  await page.keyboard.press('ArrowRight')
  expect(await rows()).toEqual(['letters', 'a.txt', 'b.txt', 'same.txt', 'same.txt'])
  await page.keyboard.press('End')
  // Nothing changes here: the last row is at depth 0 and has no parent to go to.
  await page.keyboard.press('ArrowLeft')
  expect(await active()).toBe('same.txt')
  // Two rows up from index 4 is `b.txt`, from which ArrowLeft goes to its folder.
  await page.keyboard.press('ArrowUp')
  await page.keyboard.press('ArrowUp')
  await page.keyboard.press('ArrowLeft')
  expect(await active()).toBe('letters')
  await page.keyboard.press('ArrowLeft')
  expect(await rows()).toEqual(['letters', 'same.txt', 'same.txt'])

  // Opens the folder again, so that `a.txt` can only be listed for version 2 if the open paths
  // were kept.
  await page.keyboard.press('ArrowRight')
  await show(2, 'letters/a.txt', 'plan.txt')
  await expect.poll(rows).toEqual(['letters', 'a.txt', 'plan.txt'])
  // Holds only if the tree's element was never replaced, for example by the loading view.
  expect(await tree.evaluate((element) => element === document.activeElement)).toBe(true)
})
