import { expect, test } from 'vitest'
import { PAGE_JOBS } from './page-jobs.ts'

const row = (...cells: string[]) => `<tr>${cells.map((cell) => `<td>${cell}</td>`).join('')}</tr>`

test.each([
  [
    'a head, a caption and lists in cells',
    `<table><caption>Fares</caption><tr><th>To</th><th>By</th></tr>${row('Ghent', '<ul><li>bus</li><li>train</li></ul>')}</table>`,
    'Fares\n\n| To | By |\n| --- | --- |\n| Ghent | -   bus<br>-   train |',
  ],
  [
    'no head, a wide cell and a bar in the text',
    `<table>${row('a|b', 'c')}<tr><td colspan="2">d</td></tr></table>`,
    String.raw`|  |  |
| --- | --- |
| a\|b | c |
| d |  |`,
  ],
  [
    'tables that only lay out the page',
    `<table><tr><td>Menu</td><td><table>${row('1', '2')}</table></td></tr></table><table>${row('alone')}</table>`,
    'Menu\n\n|  |  |\n| --- | --- |\n| 1 | 2 |\n\nalone',
  ],
  [
    'code beside the numbers of its lines',
    `<table><tr><td><pre>1\n2</pre></td><td><pre><span></span><code>if x:\n    go()\n</code></pre></td></tr></table>`,
    '1\n2\n\n```\nif x:\n    go()\n```',
  ],
])('%s', async (_, html, markdown) => expect(await PAGE_JOBS.markdown(html)).toBe(markdown))

test('a table with thousands of rows is read in seconds', async () => {
  const began = performance.now()
  const lines = (await PAGE_JOBS.markdown(`<table>${row('one', 'two').repeat(3000)}</table>`)).split('\n')
  expect([lines.length, lines.at(-1)]).toEqual([3002, '| one | two |'])
  expect(performance.now() - began).toBeLessThan(10_000)
})
