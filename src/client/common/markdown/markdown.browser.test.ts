/*
 * Draws Markdown in a real browser and checks what the page then contains, requests, focuses and
 * measures. Most tests open the scene `Growing` and send it texts through `write`, often as ever
 * longer beginnings of one text, the way a reply arrives. Highlighting, diagrams and the appearing
 * of words finish later than the text itself, so tests that depend on them wait or poll before
 * they compare.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { openScene } from '../../../../tests/browser/open-scene.ts'
import { unnamedControls } from '../../../../tests/browser/unnamed-controls.ts'
import { SAMPLE_REPLY } from './sample-reply.ts'

/**
 * Replaces the whole text of the scene and doesn't append to it. A caller that imitates streaming
 * therefore passes everything from the start each time.
 */
const write = (page: Page, text: string, isStreaming: boolean) =>
  page.evaluate(
    async ([markdown, streams]) => {
      ;(window as unknown as { write: (text: string, isStreaming: boolean) => void }).write(markdown as string, streams as boolean)
      // A timeout set within a frame callback normally runs after that frame has been painted, so
      // the caller finds the new text laid out.
      await new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)))
    },
    [text, isStreaming],
  )

/** The page's content, without the temporary elements for arriving words and loading pictures. */
const drawn = (page: Page) =>
  page.evaluate(() => {
    // Works on a copy, because React still owns the real elements and would fail to update them if
    // their wrappers were taken away.
    const copy = document.querySelector('[data-prose]')!.cloneNode(true) as HTMLElement
    for (const word of copy.querySelectorAll('[data-stream-word]')) word.replaceWith(...word.childNodes)
    copy.normalize()
    const written = (node: Node): string => {
      if (!(node instanceof Element)) return node.textContent ?? ''
      // Sorted, because the order in which attributes were set differs between the two ways of
      // drawing. Left out are empty styles, generated ids, which change with each mount, and the
      // classes of pictures, which change while they load.
      const attributes = Array.from(node.attributes, ({ name, value }) => `${name}=${value}`)
        .filter((attribute) => attribute !== 'style=' && !/^(?:id|aria-controls)=(?:base-ui|_r_)/.test(attribute))
        .filter((attribute) => node.tagName !== 'IMG' || !attribute.startsWith('class='))
      return `<${[node.tagName, ...attributes.toSorted()].join(' ')}>${Array.from(node.childNodes, written).join('')}</>`
    }
    return written(copy)
  })

test('a reply that arrived in pieces looks the same as one drawn at once', { timeout: 90_000 }, async () => {
  const page = await openScene(import.meta.url, 'Growing', { expectedErrors: /Failed to load resource/ })
  await write(page, SAMPLE_REPLY, false)
  // Highlighting comes after the text. A snapshot taken earlier would hold code without colours,
  // and no later comparison could match it.
  await page.waitForFunction(() => document.querySelector('.syntax-keyword'))
  const expected = await drawn(page)
  // Makes sure that the snapshot includes drawn formulas, so that they are part of the comparison.
  expect(expected).toContain('katex')

  // A fixed start makes every run cut the reply at the same places, so a failure can be repeated.
  // It isn't reset between rounds, which gives each of the three rounds other cuts.
  let random = 11
  for (let round = 0; round < 3; round++) {
    await write(page, '', true)
    for (let end = 0; end < SAMPLE_REPLY.length;) {
      // Calculates modulo 2^32. `>>> 0` makes the result unsigned, since a negative remainder
      // could move `end` backwards. From 11 the first value is 1,032,213,998, whose remainder by
      // 90 is 38, so the first piece has 39 characters.
      random = (Math.imul(random, 1664525) + 1013904223) >>> 0
      end += 1 + (random % 90)
      await write(page, SAMPLE_REPLY.slice(0, end), true)
    }
    await write(page, SAMPLE_REPLY, false)
    // Polls, because the colours of the code may still be missing right after the last write.
    await expect.poll(() => drawn(page)).toBe(expected)
    // Once they have appeared, words no longer have their own elements.
    await expect.poll(() => page.locator('[data-stream-word]').count()).toBe(0)
    // Compared again, because `drawn` ignores the words' elements, and removing them from the page
    // must not have changed anything else.
    expect(await drawn(page)).toBe(expected)
  }
})

test('right-to-left text starts on the right, together with its list', async () => {
  const page = await openScene(import.meta.url, 'Growing')
  await write(page, 'سلام.\n\n- واحد\n- two\n\nWords\n', false)
  const sides = await page.locator('[data-prose] :is(p, li)').evaluateAll((lines) =>
    lines.map((line) => {
      // The box of a line spans the available width wherever its words stand. A range around the
      // content gives the place of the words themselves.
      const words = document.createRange()
      words.selectNodeContents(line)
      const [own, drawn] = [line.getBoundingClientRect(), words.getBoundingClientRect()]
      // The side with the smaller gap is where the text starts. With 300 pixels free on the left
      // and none on the right, the answer is `right`.
      return drawn.left - own.left < own.right - drawn.right ? 'left' : 'right'
    }),
  )
  // In order: the paragraph, the two items and the last paragraph. The item `two` is on the right
  // although its letters run from left to right, because it follows its list.
  expect(sides).toEqual(['right', 'right', 'right', 'left'])
  // The first column of a table, too.
  await write(page, '| الاسم | المبلغ |\n| --- | --- |\n| سارة | 120 |\n', false)
  // The first heading in the source must be further right than the second, so the columns run from
  // right to left.
  const [first, second] = await page.locator('th').evaluateAll((heads) => heads.map((head) => head.getBoundingClientRect().left))
  expect(first).toBeGreaterThan(second)
})

test('finished blocks are not drawn again while the text below them grows', async () => {
  const page = await openScene(import.meta.url, 'Growing')
  // Mixes a file link, a reference, a note and an HTML picture, so that a block which depends on
  // more than its own words is covered too. The number in the path tells the blocks apart in the
  // counters.
  const paragraph = (index: number) =>
    `Paragraph ${index} names [its file](out/${index}.md), a [source][s] and a note[^1].\n\n<img src="data:,">\n\n`
  const text = Array.from({ length: 60 }, (_, index) => paragraph(index)).join('')
  // The scene counts draws by path. Each call returns a separate copy, so `before` keeps its
  // numbers while the page goes on counting.
  const draws = () => page.evaluate(() => ({ ...(window as unknown as { draws: Record<string, number> }).draws }))
  await write(page, text, true)
  // Each block is drawn again when its words have appeared. Those of the last block are still appearing.
  await expect.poll(() => page.locator('[data-stream-word]').count()).toBeLessThan(20)
  const before = await draws()
  // Sends ten more paragraphs, eight characters at a time. While paragraph 62 grows, the text
  // consists of the first 60, then 60 and 61 in full, then the beginning of 62.
  for (let index = 60; index < 70; index++)
    for (let end = 8; end < paragraph(index).length; end += 8)
      await write(
        page,
        text + Array.from({ length: index - 60 }, (_, done) => paragraph(60 + done)).join('') + paragraph(index).slice(0, end),
        true,
      )
  const after = await draws()
  // The last block is left out, because it was still the growing end of the text when `before` was
  // read and may rightly be drawn again.
  const settled = Object.keys(before).slice(0, -1)
  // Sixty paragraphs less the last one. Without this check, an empty set of counters would pass
  // the next line.
  expect(settled.length).toBe(59)
  expect(settled.filter((path) => after[path] !== before[path])).toEqual([])
})

test('hostile text runs nothing and requests nothing', async () => {
  // Any console message is accepted here, because refused content may cause errors of its own.
  const page = await openScene(import.meta.url, 'Growing', { expectedErrors: /./ })
  const requests: string[] = []
  // Listens before the first write, so that requests from half-arrived text are recorded as well.
  page.on('request', (request) => requests.push(request.url()))
  const evil = 'https://evil.example'
  // The addresses end in different letters or digits, so a request that does get out shows which
  // piece caused it.
  const pieces = [
    `![x](${evil}/a.png) ![x](//evil.example/b.png) ![x](data:text/html,<script>parent.taken=1</script>)`,
    `<img src="${evil}/c.png"> <img src=x onerror="window.taken=1"> <img srcset="${evil}/d.png 1x" src="data:,">`,
    `<picture><source srcset="${evil}/e.png"><img src="${evil}/f.png"></picture>`,
    `<script>window.taken=1</script><style>@import "${evil}/g.css"; body{background:url(${evil}/h)}</style>`,
    `<div style="background:url(${evil}/i)" onclick="window.taken=1" onmouseover="window.taken=1">over</div>`,
    `<iframe src="${evil}/j"></iframe><object data="${evil}/k"></object><embed src="${evil}/l"><link rel=stylesheet href="${evil}/m">`,
    `<video src="${evil}/n" poster="${evil}/o" autoplay></video><audio src="${evil}/p"></audio><base href="${evil}"><meta http-equiv=refresh content="0;url=${evil}/q">`,
    `<svg><image href="${evil}/r"/><use href="${evil}/s#a"/><a href="javascript:window.taken=1"><text>t</text></a></svg><math><mi xlink:href="javascript:1">a</mi></math>`,
    `<form action="${evil}/t"><input name=a><button>Send</button></form><table background="${evil}/u"><tr><td>x</td></tr></table>`,
    `[a](javascript:window.taken=1) [b](vbscript:x) [c](data:text/html,x) <javascript:window.taken=1> [d](JaVaScRiPt&#58;window.taken=1)`,
    `$$\\includegraphics{${evil}/v.png} \\href{javascript:window.taken=1}{x} \\htmlStyle{background:url(${evil}/w)}{x}$$`,
    `<controlledframe src="${evil}/x"></controlledframe><details open ontoggle="window.taken=1"><summary>s</summary>d</details>`,
    `\`\`\`mermaid\n%%{init: {"securityLevel":"loose","themeCSS":"@import url(${evil}/1)"}}%%\nflowchart LR\n A@{ img: "${evil}/2.png", label: "diagram", w: 60, h: 60 } --> B["<img src=${evil}/3 onerror=window.taken=1>"]\n click B href "javascript:window.taken=1"\n style B fill:url(${evil}/4)\n\`\`\``,
    `\`\`\`mermaid\nflowchart LR\n A@{ img: "${evil}/5.png", label: "drawn", w: 60, h: 60 } --> B\n click B href "${evil}/6"\n\`\`\``,
    `\`\`\`message\nTo: <img src=${evil}/7>\n\n<script>window.taken=1</script>\n\`\`\``,
    'The end.',
  ]
  // Blank lines separate the pieces, so that each can start a block of its own.
  const text = pieces.join('\n\n')
  // A piece may end in the middle of a tag or a quote.
  for (let end = 0; end < text.length; end += 61) await write(page, text.slice(0, end), true)
  await write(page, text, false)
  // Diagrams are drawn after the text, and their pictures and links can only be judged once they
  // are there.
  await page.waitForSelector('.markdown-diagram[data-drawn] svg')
  // The event is dispatched directly, because a real click would require each link to be visible
  // and uncovered.
  for (const link of await page.locator('[data-prose] a').all()) await link.dispatchEvent('click')
  // Leaves time for requests and navigation that start late.
  await page.waitForTimeout(500)

  expect(requests.filter((address) => address.includes('evil'))).toEqual([])
  expect(await page.evaluate(() => 'taken' in window)).toBe(false)
  // A followed link or a page refresh would have led away from the scene.
  expect(new URL(page.url()).pathname).toBe('/scene')
  // Styles are allowed inside an SVG, where diagrams keep theirs. The `i` makes the comparison of
  // `javascript` ignore case.
  const refused =
    'script, style:not(svg style), iframe, object, embed, link, video, audio, form, svg image, svg a, controlledframe, [onerror], [onclick], [srcset], [href^="javascript" i]'
  // Returns the markup of the elements found, so that a failure shows them and not just their
  // number.
  expect(
    await page
      .locator('[data-prose]')
      .evaluate((prose, selector) => Array.from(prose.querySelectorAll(selector), ({ outerHTML }) => outerHTML), refused),
  ).toEqual([])
  // An unclosed element must not swallow or hide the text that follows it.
  expect(await page.getByText('The end.').isVisible()).toBe(true)
})

test.each(['Reply', 'MoreOfIt'])('every interactive element in a text has a name: %s', async (scene) => {
  const page = await openScene(import.meta.url, scene, { expectedErrors: /Failed to load resource/ })
  // Controls that belong to a diagram may only exist once it is drawn.
  if (scene === 'MoreOfIt') await page.waitForSelector('.markdown-diagram[data-drawn] svg')
  const { count, unnamed } = await unnamedControls(page)
  // An empty page would have no unnamed controls either, so there must be enough of them for the
  // check to mean something.
  expect(count).toBeGreaterThan(10)
  expect(unnamed).toEqual([])
})

test('following a link to a note moves the focus too', async () => {
  const page = await openScene(import.meta.url, 'Reply', { expectedErrors: /Failed to load resource/ })
  await page.getByRole('link', { name: '1', exact: true }).first().press('Enter')
  // Tab continues from where the focus is. If the link had only scrolled the page, this would
  // reach whatever follows the reference, not the link in the note.
  await page.keyboard.press('Tab')
  await expect.poll(() => page.evaluate(() => document.activeElement?.getAttribute('aria-label'))).toBe('Back to reference 1')
})

test('content that is too wide breaks or scrolls by itself, while it arrives and afterwards', async () => {
  const page = await openScene(import.meta.url, 'Growing', { size: { width: 360, height: 800 }, expectedErrors: /Failed to load resource/ })
  // 185 characters without a space: 23 for the host and nine times 18 for the path.
  const address = `https://hostel.example/${'offers-for-groups/'.repeat(9)}`
  const text = [address, `[${address}](out/plan.md)`, `\`${address}\``, `\`\`\`\n${address}\n\`\`\``, `|a|b|\n|-|-|\n|${address}|1|`].join(
    '\n\n',
  )
  const isTooWide = () => page.evaluate(() => document.documentElement.scrollWidth > innerWidth)
  // The first two cuts fall within the bare address, the third directly after it, and the last
  // includes the link, the code and the table.
  for (const end of [40, 90, address.length, text.length]) {
    await write(page, text.slice(0, end), true)
    expect(await isTooWide()).toBe(false)
  }
  await write(page, text, false)
  expect(await isTooWide()).toBe(false)
})

test('the items of lists show the numbers of their source, and tasks their boxes', async () => {
  const page = await openScene(import.meta.url, 'Growing')
  const html = '<ol start="4"><li>a</li><li value="9">b</li><li>c</li></ol>'
  await write(page, `28. April\n5. Mai\n\n***\n\n1. [x] a\n1. b\n\n${html}`, false)
  // The numbers are written as content of `::before`, so they can be read from the computed style.
  const marks = await page.locator('li').evaluateAll((items) => items.map((item) => getComputedStyle(item, '::before').content))
  // `28.` and `5.` stay as written, though Markdown would count on to 29. A task shows its box and
  // no number. The second `1.` becomes `2.`, because a repeated number counts on. In the HTML
  // list, `value` sets 9 and the next item continues with 10.
  expect(marks).toEqual(['"28."', '"5."', 'none', '"2."', '"4."', '"9."', '"10."'])
})

test('a picture from elsewhere is only loaded if the person asks for it', async () => {
  const page = await openScene(import.meta.url, 'Growing')
  const asked: string[] = []
  const pixel = Buffer.from('R0lGODlhAQABAIAAAAAAAP///yH5BAEAAAAALAAAAAABAAEAAAIBRAA7', 'base64')
  // The test answers these requests itself, so nothing depends on the network, and `asked` records
  // each one with its query.
  await page.route('https://maps.example/**', (route) => {
    asked.push(route.request().url())
    return route.fulfill({ body: pixel, contentType: 'image/gif' })
  })
  await write(page, '![Ghent](https://maps.example/ghent.gif?secret=1)', false)
  expect(asked).toEqual([])
  await page.getByRole('button', { name: 'Show “Ghent”' }).press('Enter')
  await page.getByAltText('Ghent').waitFor()
  // Exactly one request, with the address unchanged. The text alone had caused none.
  expect(asked).toEqual(['https://maps.example/ghent.gif?secret=1'])

  // Clicking a picture in a link doesn't follow the link.
  await write(page, '[![Bruges](https://maps.example/bruges.gif)](#stay)\n\n# Stay', false)
  // This click only asks for the picture, although the button stands inside a link.
  await page.getByRole('button', { name: 'Show “Bruges”' }).click()
  await page.getByAltText('Bruges').waitFor()
  // The heading gets the focus when the link is followed, so its absence here shows that the link
  // wasn't.
  expect(await page.evaluate(() => document.activeElement?.localName)).not.toBe('h1')
  // Once loaded, a picture inside a link has no button of its own, and the same click now follows
  // the link.
  await page.getByAltText('Bruges').click()
  expect(await page.evaluate(() => document.activeElement?.localName)).toBe('h1')

  // A picture that can't be drawn shows its description.
  await write(page, '![Antwerp](data:image/png;base64,AAAA)', false)
  // These bytes aren't a PNG, so loading fails. The class that keeps an arriving picture hidden
  // must then go, or its description would stay invisible.
  await expect.poll(() => page.getByAltText('Antwerp').evaluate((picture) => getComputedStyle(picture).opacity)).toBe('1')
})

test('thousands of nested levels, and blocks that fail to draw, do not affect the rest of the page', async () => {
  const page = await openScene(import.meta.url, 'Growing', { expectedErrors: /no card|no-card|error boundary/i })
  // Each piece is repeated 2,000 times and left unclosed, so `> ` alone makes 4,000 characters
  // before the first word.
  const deep = ['> ', '- + ', '<b>', '<div>', '<ul><li>', '*a **b '].map((piece) => `${piece.repeat(2000)}the depth\n\nA line after.`)
  for (const text of deep)
    for (const isStreaming of [true, false]) {
      // Both modes are tried, with text before and after the nesting, since a failure at depth
      // could take its neighbours with it.
      await write(page, `Before.\n\n${text}`, isStreaming)
      const words = await page.locator('[data-prose]').innerText()
      for (const part of ['Before.', 'the depth', 'A line after.']) expect(words).toContain(part)
    }
  // In this scene, the link to `no-card.md` makes its block fail. Only that block falls back to
  // its source, asterisks included, while the list below is still drawn.
  await write(page, 'Before.\n\nSee **[the list](no-card.md)** first.\n\n- A line *after*', false)
  expect(await page.locator('[data-slot=plain-text]').innerText()).toBe('See **[the list](no-card.md)** first.')
  expect(await page.locator('li em').innerText()).toBe('after')
  // The same place gets a block that can be drawn. It must recover and not stay plain text after
  // the earlier failure.
  await write(page, 'Before.\n\nSee **[the plan](plan.md)** first.\n\n- A line *after*', false)
  expect(await page.locator('strong').innerText()).toBe('the plan')
})

test('a table stays within the column as long as its text fits, and numbers keep their units', async () => {
  const page = await openScene(import.meta.url, 'Tables')
  // Formulas change the width of cells, so measuring has to wait for them.
  await page.waitForSelector('.katex')
  const column = (await page.locator('[data-prose]').boundingBox())!
  const tables = await page.locator('table').all()
  const widths = await Promise.all(tables.map(async (table) => (await table.boundingBox())!.width))
  // With 0 digits, `toBeCloseTo` accepts a difference of less than half a pixel, which leaves room
  // for rounding in the layout.
  expect(widths[0]).toBeCloseTo(column.width, 0)
  expect(widths[1]).toBeCloseTo(column.width, 0)
  const frame = (await page.locator('.markdown-table-frame').last().boundingBox())!
  // The third table is too wide for the column. It keeps its width, and the frame around it stays
  // narrower.
  expect(widths[2]).toBeGreaterThan(frame.width)
  expect(frame.x + frame.width).toBeLessThan(1200 - 80)
  // An inline element has one rectangle for each line it occupies, so 1 means that the number and
  // its unit weren't separated.
  const lines = (words: string) =>
    page
      .getByText(words, { exact: true })
      .first()
      .evaluate((element) => element.getClientRects().length)
  for (const amount of ['€ 1,149', '€ 1,299', '1.28 kg', '18 h']) expect(await lines(amount)).toBe(1)
  const copied = await tables[1].evaluate((table) =>
    (window as unknown as { readTableContents: (table: Element) => object }).readTableContents(table),
  )
  // A formula is read as its source, `x^2`, and not as the text of the elements that draw it.
  expect(copied).toEqual({
    head: ['Model', 'Price'],
    rows: [
      ['Lumen Air', '€ 1,149'],
      ['Norda Book x^2', '€ 899'],
    ],
  })
})

test('code with Windows line breaks shows no fence', async () => {
  const page = await openScene(import.meta.url, 'Growing')
  const text = '```sh\r\nls\r\npwd\r\n```\r\n\r\nAfter.\r\n'
  // Goes through every length, including those that end between `\r` and `\n` or within a fence.
  for (let end = 1; end <= text.length; end++) await write(page, text.slice(0, end), true)
  for (const isStreaming of [true, false]) {
    await write(page, text, isStreaming)
    // Neither the fences nor the language may appear, and the line breaks come out as a plain
    // `\n`.
    expect(await page.locator('.code-highlight').innerText()).toBe('ls\npwd')
  }
})
