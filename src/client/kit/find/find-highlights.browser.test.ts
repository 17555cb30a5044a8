/*
 * Runs the search in a real browser on two scenes. `find` calls `findRanges` directly for any
 * query, while `output` and `CSS.highlights` show what the hook did with the scene's own fixed
 * query. The hook searches again some time after a change, so those results are polled for.
 */
import { expect, test } from 'vitest'
import { openScene } from '../../../../tests/browser/open-scene.ts'

test('a query is found in the visible text', async () => {
  const page = await openScene(import.meta.url, 'Document')
  const find = (query: string) => page.evaluate((text) => (window as unknown as { find: (query: string) => string[] }).find(text), query)
  // The word is split between two inline elements, which don't end a match.
  expect(await find('CONST')).toEqual(['const'])
  // JavaScript's lower case of the "İ" before it has two code units, so an offset taken from
  // lowered text would be one too far.
  expect(await find('value')).toEqual(['value'])
  // The search goes on after the end of each match, so "aaaa" holds two and not three.
  expect(await find('aa')).toEqual(['aa', 'aa'])
  // These words meet only across two paragraphs.
  expect(await find('valueaa')).toEqual([])
  expect(await find('hidden')).toEqual([])
  await expect.poll(() => page.locator('output').textContent()).toBe('2')
  await page
    .locator('p')
    .nth(1)
    .evaluate((paragraph) => paragraph.append(' and aa'))
  await expect.poll(() => page.locator('output').textContent()).toBe('3')
  // The current match is taken out of the first highlight and has its own.
  await expect.poll(() => page.evaluate(() => [...CSS.highlights.values()].map(({ size }) => size))).toEqual([2, 1])
})

test('words are found whether or not their accents are stored apart from the letters', async () => {
  const page = await openScene(import.meta.url, 'Document')
  const apart = 'İ Übergabe für Việt 한글'.normalize('NFD')
  await page
    .locator('p')
    .nth(1)
    .evaluate((paragraph, text) => paragraph.append(text), apart)
  const find = (query: string) => page.evaluate((text) => (window as unknown as { find: (query: string) => string[] }).find(text), query)
  for (const query of ['übergabe', 'für', 'Việt', '글']) {
    // The found text still has its accents apart, so it is composed before the comparison.
    expect((await find(query)).map((found) => found.normalize().toLowerCase())).toEqual([query.toLowerCase()])
    expect(await find(query.normalize('NFD'))).toHaveLength(1)
  }
})

test('a common letter is found everywhere in a long reply', async () => {
  const page = await openScene(import.meta.url, 'Long')
  const count = Number(await page.locator('output').textContent())
  // Each of the 5000 lines has 20 of them, which makes 100,000.
  expect(count).toBeGreaterThan(90_000)
  const sizes = () => page.evaluate(() => [...CSS.highlights.values()].map(({ size }) => size))
  expect(await sizes()).toEqual([count - 1, 1])
  await page.getByRole('button').click()
  // The previous match has gone back to the others, so the sizes stay the same.
  expect(await sizes()).toEqual([count - 1, 1])
  // The reply keeps changing during the search.
  const removing = await page.locator('article').evaluate((article) => {
    // The time is taken inside the page, so that it doesn't include the round trip from the test.
    const began = performance.now()
    while (article.lastChild) article.lastChild.remove()
    return performance.now() - began
  })
  expect(removing).toBeLessThan(1000)
})
