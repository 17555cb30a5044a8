/*
 * Drives the live editor in a browser and judges it mainly by the Markdown that reaches the
 * scene's file in memory. Each test opens the scene itself, acts with keys, clicks or handmade
 * clipboard and drag events, and reads the file through `fileOf`, which flushes the session first.
 * The scene keeps its state on `window`, so the tests read and steer it by evaluating code in the
 * page. What arrives late, such as drawings and saved pictures, is waited for or polled.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { openScene } from '../../../../../tests/browser/open-scene.ts'
import type { Scene } from './editor-parts.scenes.tsx'

const expectedErrors = /Failed to load resource/

/**
 * Formulas and diagrams are drawn some time after the text is there. Waiting for one of each lets
 * the steps that follow meet a document that has been drawn, not one that is still changing under
 * the pointer.
 */
async function openDocument() {
  const page = await openScene(import.meta.url, 'Parts', { expectedErrors, size: { width: 1000, height: 1400 } })
  await page.waitForSelector('.md-formula .katex')
  await page.waitForSelector('.markdown-diagram[data-drawn]')
  return page
}
/**
 * What `evaluate` returns is serialized on its way out of the page. The function and the live
 * session are blanked for that, in a copy, so the window keeps both.
 */
const sceneOf = (page: Page) =>
  page.evaluate(
    () => ({ ...(window as unknown as Scene), leave: undefined, session: undefined }) as Pick<Scene, 'added' | 'file' | 'opened'>,
  )
/**
 * The flush comes first because typing isn't necessarily written yet. Reading `file` alone would
 * show the last save, not the present text.
 */
const fileOf = async (page: Page) => {
  await page.evaluate(() => (window as unknown as Scene).session.flush())
  return page.evaluate(() => (window as unknown as Scene).file)
}

/**
 * Sends a paste event made by hand, so that a test can offer any mix of formats. The keys of
 * `given` are MIME types. `picture` is a file name whose extension becomes the type: "b.gif" is
 * offered as image/gif.
 */
const pasteInto = (page: Page, given: Record<string, string>, picture?: string) =>
  page.evaluate(
    ([data, name]) => {
      const clipboardData = new DataTransfer()
      for (const [type, text] of Object.entries(data)) clipboardData.setData(type, text)
      if (name) clipboardData.items.add(new File([new Uint8Array(9)], name, { type: `image/${name.split('.')[1]}` }))
      // Browsers insert nothing of their own for a scripted paste event, so whatever appears was
      // put there by the editor's handlers.
      const event = new ClipboardEvent('paste', { bubbles: true, cancelable: true, clipboardData })
      document.querySelector('.ProseMirror')!.dispatchEvent(event)
    },
    [given, picture] as const,
  )

test('the content of a document is drawn, and nothing in it runs or contacts another computer', { timeout: 90_000 }, async () => {
  const asked: string[] = []
  const page = await openScene(import.meta.url, 'Parts', { expectedErrors, size: { width: 1000, height: 1400 } })
  page.on('request', (request) => asked.push(request.url()))
  await page.waitForSelector('.markdown-diagram[data-drawn]')
  await page.waitForSelector('.syntax-keyword')
  // That something doesn't happen can't be polled for. The pause gives late requests and handlers
  // the time to show up.
  await page.waitForTimeout(500)
  // The document contains a script and an `onerror` handler that would both set `window.ran`.
  expect(await page.evaluate(() => 'ran' in window)).toBe(false)
  expect(asked.filter((url) => !/^(?:data|blob):|^http:\/\/(?:127\.0\.0\.1|scene)[:/]/.test(url))).toEqual([])
  // Read without a flush. If opening the document had left a change waiting to be saved, the flush
  // in the next line would write it and the two texts would differ.
  const before = await page.evaluate(() => (window as unknown as Scene).file)
  expect(await fileOf(page)).toBe(before)
})

test('the language of code can be changed by keyboard, and its fence keeps the rest', { timeout: 60_000 }, async () => {
  const page = await openDocument()
  const before = await fileOf(page)
  await page.getByRole('textbox', { name: 'Code' }).getByText('const seats').click()
  await page.keyboard.press('Control+Alt+KeyC')
  await page.keyboard.type('py')
  // Takes the language found for "py" and returns to the code, as the "x" typed at the start of
  // its line proves.
  await page.keyboard.press('Enter')
  await page.keyboard.press('Home')
  await page.keyboard.type('x')
  // The fence begins with ```ts:src/seats.ts title="Seats". Just "ts" may become "python"; the
  // path and the title behind it must survive.
  expect(await fileOf(page)).toBe(before.replace('```ts:src', '```python:src').replace('const seats', 'xconst seats'))
})

test('changes of properties are undone and repeated in order with the typing', { timeout: 60_000 }, async () => {
  const page = await openDocument()
  // Holds the file as it was at the start and after each of the four changes, five texts in all.
  // Undoing walks back through them and repeating walks forward.
  const texts = [await fileOf(page)]
  // The change has already begun when it is passed in. This waits for its end and then notes the
  // file.
  const after = async (change: Promise<unknown>) => {
    await change
    texts.push(await fileOf(page))
  }
  await page.getByText('The end.').click()
  await page.keyboard.press('End')
  await after(page.keyboard.type(' One'))
  await after(page.getByRole('button', { name: 'Remove property' }).first().click())
  // A locator is resolved whenever it is used, so this means the first value that is left after
  // the removal above.
  const value = page.getByRole('textbox', { name: /^Value of / }).first()
  await value.click()
  await page.keyboard.press('End')
  await after(page.keyboard.type(' more'))
  await page.getByText('The end.').click()
  await page.keyboard.press('End')
  await after(page.keyboard.type(' Two'))
  // If two neighbouring texts were equal, an undo that did nothing would go unnoticed below.
  expect(new Set(texts).size).toBe(5)

  // From text 4, four undos must lead to texts 3, 2, 1 and 0, although typing in the document
  // alternates with changes in the property fields.
  for (const text of texts.slice(0, -1).toReversed()) {
    await page.keyboard.press('Control+z')
    expect(await fileOf(page)).toBe(text)
  }
  expect(await page.getByRole('button', { name: 'Remove property' }).count()).toBeGreaterThan(1)
  // The fields have the same keys.
  await value.click()
  // Starts with text 1, since the file is back at text 0. The focus is now in a property field,
  // yet the typing in the document must be repeated from there too.
  for (const text of texts.slice(1)) {
    await page.keyboard.press('Control+Shift+z')
    expect(await fileOf(page)).toBe(text)
  }
})

test('formulas and diagrams can be created and left by keyboard', { timeout: 60_000 }, async () => {
  const page = await openDocument()
  await page.getByText('The end.').click()
  await page.keyboard.press('End')
  // The full stop is typed right after the closing signs and must end up behind the formula, not
  // inside it.
  await page.keyboard.type(' $$x^2$$.')
  await page.keyboard.press('Enter')
  await page.keyboard.type('$$')
  await page.keyboard.press('Enter')
  await page.keyboard.type('y^2')
  // Leaves the formula at its last line. There is no block below yet, so a line to write on has to
  // appear.
  await page.keyboard.press('ArrowDown')
  await page.keyboard.type('```mermaid')
  await page.keyboard.press('Enter')
  // The line break is sent as the Enter key, so it also checks that Enter stays within the source.
  await page.keyboard.type('flowchart LR\nA --> B')
  // The document has a diagram of its own further up, at index 0. Index 1 is the one just typed.
  await page.locator('.markdown-diagram[data-drawn]').nth(1).waitFor()
  await page.keyboard.press('ArrowDown')
  await page.keyboard.type('after')
  expect(await fileOf(page)).toContain('The end. $$x^2$$.\n\n$$\ny^2\n$$\n\n```mermaid\nflowchart LR\nA --> B\n```\n\nafter\n')
})

test('the source of a diagram is written back to its own block, or to a new one if that is gone', { timeout: 60_000 }, async () => {
  const page = await openDocument()
  const before = await fileOf(page)
  // The document has several fences, so the right one is found by the diagram inside it.
  const edit = async () => {
    await page.locator('.markdown-diagram').hover()
    await page
      .locator('.md-fence', { has: page.locator('.markdown-diagram') })
      .getByText('Edit source')
      .click()
  }
  await edit()
  const source = page.getByRole('textbox', { name: 'Diagram source' })
  await source.press('Control+End')
  await source.pressSequentially('\n  B --> C')
  // In the meantime, another program inserts a block above it.
  await page.evaluate(() => {
    // The new paragraph takes up 5 positions, 3 letters and its 2 ends, so everything below moves
    // by 5. A position remembered from when the source was opened would now point to the wrong
    // place.
    const { view } = (window as unknown as Scene).session
    view.dispatch(view.state.tr.insert(0, view.state.schema.nodes.paragraph.create(null, view.state.schema.text('New'))))
  })
  await source.press('Control+Enter')
  const after = `${before.replace('# The tour', 'New\n\n# The tour').replace('[49 seats]', '[49 seats]\n  B --> C')}`
  expect(await fileOf(page)).toBe(after)

  await edit()
  await source.fill('flowchart LR\n  Mine')
  await page.evaluate(() => {
    const { view } = (window as unknown as Scene).session
    // The loop goes through the document as it was before the deletion. Its positions stay usable
    // because a single block matches.
    view.state.doc.forEach((node, pos) => {
      if (node.attrs.language === 'mermaid') view.dispatch(view.state.tr.delete(pos, pos + node.nodeSize))
    })
  })
  // The block that this source came from is gone, so it has to be written to a new one.
  await source.press('Control+Enter')

  await page.getByText('A remark').click()
  await page.getByRole('textbox', { name: 'HTML source' }).fill('<!-- Another -->')
  // A click elsewhere finishes the editing of HTML source, as Control+Enter does for a diagram's.
  await page.getByRole('heading', { name: 'The tour' }).click()
  const last = await fileOf(page)
  expect(last).toContain('</details>\n\n<!-- Another -->\n\nThe end.')
  expect(last).toContain('```mermaid\nflowchart LR\n  Mine\n```')
  // This fence stood right below the deleted diagram and moved up to its position. Writing the
  // source back by position alone would have overwritten it.
  expect(last).toContain('```message\nTo: Marta')
})

test('source that was being edited is saved if its document is closed, and only discarded by Escape', { timeout: 60_000 }, async () => {
  const page = await openDocument()
  const before = await fileOf(page)
  const source = page.getByRole('textbox', { name: 'HTML source' })
  await page.getByText('A remark').click()
  await source.fill('<!-- Unwanted -->')
  // After Escape, the unwanted text must not even reach the file through the flush that follows.
  await source.press('Escape')
  expect(await fileOf(page)).toBe(before)
  await page.getByText('A remark').click()
  await source.fill('<!-- Another -->')
  await page.evaluate(() => (window as unknown as Scene).leave())
  // Reads the file directly, because `leave` has destroyed the session that `fileOf` would flush.
  expect(await page.evaluate(() => (window as unknown as Scene).file)).toBe(before.replace('A remark', 'Another'))
  expect(await source.count()).toBe(0)
})

test('a property’s source that isn’t valid stays open until it is mended', { timeout: 60_000 }, async () => {
  const page = await openDocument()
  const source = page.getByRole('textbox', { name: 'Property source' })
  await page.getByLabel('Value of place').click()
  // Without its closing bracket, the list isn't valid YAML.
  await source.fill('place: [Ghent, Bruges')
  // Clicking elsewhere would normally finish the editing. Here the dialog has to stay, or the text
  // in it would be lost.
  await page.getByText('A remark').click()
  expect(await page.getByRole('dialog').count()).toBe(1)
  await source.fill('place: [Ghent, Bruges]')
  await source.press('Control+Enter')
  expect(await source.count()).toBe(0)
  expect(await fileOf(page)).toContain('\nplace: [Ghent, Bruges]\n')
})

test('a new property is saved if the window closes while it is being typed', { timeout: 60_000 }, async () => {
  const page = await openDocument()
  await page.getByRole('button', { name: 'Add property' }).click()
  await page.keyboard.type('venue')
  await page.keyboard.press('Enter')
  await page.keyboard.type('Town hall')
  // The property is still being typed, so even a flush leaves it out of the file.
  expect(await fileOf(page)).not.toContain('venue')
  // The event is sent by script and the page stays open, so the file can still be read afterwards.
  await page.evaluate(() => dispatchEvent(new Event('beforeunload')))
  expect(await fileOf(page)).toContain('\nvenue: Town hall\n')
})

test('pasted and dropped pictures are saved next to the document and appear at once', { timeout: 60_000 }, async () => {
  const page = await openDocument()
  await page.getByText('The end.').click()
  await page.keyboard.press('End')
  const paste = (given: Record<string, string>, picture?: string) => pasteInto(page, given, picture)
  const shown = page.locator('.ProseMirror .md-image img')
  const count = await shown.count()
  await paste({}, 'image.png')
  await expect.poll(() => shown.count()).toBe(count + 1)
  // A word processor copies its text with the picture in it, and a picture of the whole selection.
  await paste({ 'text/html': '<p>Words <img src="data:image/png;base64,AAAA"></p>', 'text/plain': 'Words' }, 'image.png')
  // One picture more, not two: the embedded one and the file belong to the same copied selection.
  await expect.poll(() => shown.count()).toBe(count + 2)
  await paste({ 'text/plain': '$ ls\nplan.md' })
  await page.getByText('Half of it').evaluate((line) => {
    const dataTransfer = new DataTransfer()
    dataTransfer.items.add(new File(['%PDF'], 'a b.pdf', { type: 'application/pdf' }))
    // The place of a drop is taken from the pointer. One pixel from the left edge is before the
    // first letter, hence the link in front of "Half of it".
    const { bottom, left } = line.getBoundingClientRect()
    line.dispatchEvent(new DragEvent('drop', { bubbles: true, cancelable: true, clientX: left + 1, clientY: bottom - 8, dataTransfer }))
  })
  await expect.poll(() => fileOf(page)).toContain('\n[a b.pdf](a%20b.pdf)Half of it')
  await page.getByText('Inside the details.').click()
  await page.keyboard.press('End')
  await page.keyboard.press('Enter')
  // Word writes its lists as plain paragraphs. The bullet is literal text marked
  // `mso-list:Ignore`, which must not be kept, and the depth is in the style: levels 1, 2, 1
  // become Ghent, Coach nested below it, and Home.
  const bullet = '<span style="mso-list:Ignore">·<span>  </span></span>'
  const item = (level: number, words: string) =>
    `<p class="MsoListParagraph" style="mso-list:l0 level${level} lfo1">${bullet}${words}<o:p></o:p></p>`
  await paste({
    'text/html': `<html xmlns:w="x"><body>${item(1, 'Ghent')}${item(2, 'Coach')}${item(1, 'Home')}</body></html>`,
    'text/plain': 'Ghent',
  })
  expect(await fileOf(page)).toContain('\nInside the details.\n\n- Ghent\n  - Coach\n- Home\n\n</details>')
  const { added } = await sceneOf(page)
  // Pasted pictures get a name with 14 digits that a test can't predict, so these are replaced.
  // The dropped file keeps its own name.
  expect(added.map(({ name }) => name?.replace(/\d{14}/, 'then'))).toEqual(['Pasted image then.png', 'Pasted image then.png', 'a b.pdf'])
  const file = await fileOf(page)
  expect(decodeURIComponent(file.slice(file.indexOf('The end.'))).replaceAll(/\d{14}/g, 'then')).toMatchInlineSnapshot(`
    "The end.![](Pasted image then.png)Words ![](Pasted image then.png)

    \`\`\`
    $ ls
    plan.md
    \`\`\`
    "
  `)
})

test('pasted pictures stand in their order before what is typed straight on, whichever is saved first', { timeout: 60_000 }, async () => {
  const page = await openDocument()
  // "The " also occurs in the title, so the search starts behind "remark" and finds "The end.".
  // Without the varying part of the names, a picture reads `![](.png)` or `![](.gif)`, which still
  // tells the two apart.
  const end = async () => {
    const file = decodeURIComponent(await fileOf(page))
    return file.slice(file.indexOf('The ', file.indexOf('remark'))).replace(/Pasted image \d+/g, '')
  }
  const pictures = page.locator('.ProseMirror .md-image img')
  const count = await pictures.count()
  // `takes` are the milliseconds needed to save the two pictures: with 600 and 200, the second is
  // ready first. `begin` is typed while they may still be on their way, `then` after both are
  // shown.
  const typeBetween = async (takes: number[], begin: string, then: string) => {
    const before = await pictures.count()
    // The scene's state is the window itself, so its next calls to add a file find these times.
    await page.evaluate((times) => void Object.assign(window, { takes: times }), takes)
    await pasteInto(page, {}, 'a.png')
    await pasteInto(page, {}, 'b.gif')
    await page.keyboard.type(begin)
    await expect.poll(() => pictures.count()).toBe(before + 2)
    // The caret must still be behind `begin` although pictures were put in before it: " Gh" and
    // "ent" have to make " Ghent".
    await page.keyboard.type(then)
  }
  await page.getByText('The end.').click()
  await page.keyboard.press('End')
  await typeBetween([600, 200], ' Gh', 'ent')
  expect(await end()).toBe('The end.![](.png)![](.gif) Ghent\n')
  await page.keyboard.press('Enter')
  await typeBetween([200, 600], 'Br', 'uges')
  expect(await end()).toBe('The end.![](.png)![](.gif) Ghent\n\n![](.png)![](.gif)Bruges\n')
  // They take the place of selected words, and so does what is typed.
  await page.getByText('Bruges').dblclick()
  await typeBetween([600, 200], 'Li', 'er')
  await typeBetween([0, 0], '', '!')
  // The second paragraph keeps its first two pictures. "Bruges" gave way to two more and "Lier",
  // and the last pair stands before the "!".
  expect((await end()).split('\n\n')[1]).toBe('![](.png)![](.gif)![](.png)![](.gif)Lier![](.png)![](.gif)!\n')
  // Four rounds with two pictures each.
  expect(await pictures.count()).toBe(count + 8)
})

test('a dropped picture goes where the line shows, in a paragraph of its own', { timeout: 60_000 }, async () => {
  const page = await openDocument()
  await page.getByText('The end.').evaluate((line) => {
    const dataTransfer = new DataTransfer()
    dataTransfer.items.add(new File([new Uint8Array(9)], 'a.png', { type: 'image/png' }))
    const { left, top } = line.getBoundingClientRect()
    // Over the first letters of the line, nearest to its upper edge.
    const place = { bubbles: true, cancelable: true, clientX: left + 12, clientY: top + 3, dataTransfer }
    // A real drag reports its place before the drop, so both events are sent, with the same
    // coordinates.
    line.dispatchEvent(new DragEvent('dragover', place))
    line.dispatchEvent(new DragEvent('drop', place))
  })
  // Runs of digits and encoded spaces shrink to one space, so `Pasted%20image%20123.png` is
  // compared as `Pasted image .png`.
  await expect.poll(async () => (await fileOf(page)).replace(/(?:%20|\d)+/g, ' ')).toContain('\n\n![](Pasted image .png)\n\nThe end.')
})

test('a property can be edited in place, and a link shows its target', { timeout: 60_000 }, async () => {
  const page = await openDocument()
  const before = await fileOf(page)
  await page.getByLabel('Value of title').fill('Plan: part 2')
  await page.getByLabel('Value of tags').press('End')
  await page.getByLabel('Value of tags').pressSequentially(', c')
  // The new title needs quotes, because a colon followed by a space has a meaning in YAML. The
  // list keeps its brackets, and everything else stays as it was written.
  expect(await fileOf(page)).toBe(before.replace('title: The tour', 'title: "Plan: part 2"').replace('travel]', 'travel, c]'))

  await page.getByText('the plan').click()
  await page.getByRole('button', { name: 'Open', exact: true }).first().click()
  await page.getByText('its chat').click({ modifiers: ['Control'] })
  // The relative address was resolved against the document's folder. Neither entry ends in "
  // beside", which the scene adds for a new tab.
  await expect
    .poll(async () => (await sceneOf(page)).opened)
    .toEqual(['{"kind":"path","path":"/home/maren/tour/plan.md"}', '{"kind":"screen","href":"/chats/abc"}'])
  await page.getByText('the plan').click()
  await page.getByRole('button', { name: 'Change' }).click()
  await page.getByLabel('Address').fill('other.md')
  await page.keyboard.press('Enter')
  await expect.poll(() => fileOf(page)).toContain('See [the plan](other.md), [its chat]')
  await page.getByText('the plan').click()
  await page.getByRole('button', { name: 'Change' }).click()
  await page.getByLabel('Address').fill('www.harbour-cafe.example')
  await page.keyboard.press('Enter')
  await expect.poll(() => fileOf(page)).toContain('See [the plan](https://www.harbour-cafe.example), [its chat]')
})

test('copied content keeps its structure, in the text and in a cell', { timeout: 60_000 }, async () => {
  const page = await openDocument()
  // Everything behind the document's last words, trimmed, so that an empty line that is left over
  // counts as nothing.
  const ending = async () => {
    const file = await fileOf(page)
    return file.slice(file.indexOf('The end.') + 'The end.'.length).trim()
  }
  const grid = '<table><tr><td>A</td><td>B</td></tr><tr><td>C</td><td>D</td></tr></table>'
  const tex = (text: string) => `<span class="katex"><math><annotation encoding="application/x-tex">${text}</annotation></math>x2</span>`
  // Marks the first tag the way ProseMirror marks what it copies itself; the zeros say that the
  // slice isn't open at either end.
  const copied = (html: string) => html.replace('>', ' data-pm-slice="0 0 []">')
  // A picture copied from an editor, with its full path and the address as it was written. From
  // the same folder, "a.png" is enough; from another, it would point to the wrong file, so the
  // full path is expected.
  const ownPicture = (path: string) => `<img src="data:image/png;base64,AA==" data-file="file://${path}" data-written="a.png">`
  // What is on the clipboard, and the Markdown it must become. In the first table, merged cells
  // leave empty ones behind, and paragraphs or list items within a cell are joined by `<br>`, as a
  // Markdown cell has a single line.
  const cases: [given: Record<string, string>, written: string][] = [
    [
      {
        'text/html':
          '<table><tr><td colspan="2"><p>a</p><p>b</p></td></tr><tr><td rowspan="2">1</td><td><ul><li>x<li>y</ul></td></tr><tr><td>2</td></tr></table>',
      },
      '| a<br>b | |\n| :- | :- |\n| 1 | x<br>y |\n| | 2 |',
    ],
    [{ 'text/html': '<ul><li><input type="checkbox" checked> done<li><input type="checkbox"> open</ul>' }, '- [x] done\n- [ ] open'],
    [{ 'text/html': '<ul><li>☑ done<ul><li>☐ <b>open</b></li></ul></li></ul>' }, '- [x] done\n  - [ ] **open**'],
    [{ 'text/html': '☐ call <b>Anna</b>' }, '- [ ] call **Anna**'],
    [{ 'text/plain': '- ☑ done\n- ☐ open' }, '- [x] done\n- [ ] open'],
    [{ 'text/plain': '☐ call' }, '- [ ] call'],
    [
      { 'text/html': copied('<ul><li data-item-type="task" data-checked="true"><p><span data-drawn="box">☑ </span>done</p></li></ul>') },
      '- [x] done',
    ],
    [{ 'text/html': copied(`<p>${ownPicture('/home/maren/tour/a.png')}</p>`) }, '![](a.png)'],
    [{ 'text/html': copied(`<p>${ownPicture('/home/maren/other/a.png')}</p>`) }, '![](/home/maren/other/a.png)'],
    [{ 'text/html': '<b id="docs-internal-guid-1"><p>one</p><br><ul><li>two</li></ul></b>' }, 'one\n\n- two'],
    [{ 'text/html': `<p>So ${tex('x^2')} of H<sub>2</sub>O</p>` }, 'So $$x^2$$ of H<sub>2</sub>O'],
    [
      { 'text/html': '<div>if (a)</div>', 'text/plain': 'if (a)\n  b()', 'vscode-editor-data': '{"mode":"typescriptreact"}' },
      '```tsx\nif (a)\n  b()\n```',
    ],
  ]
  for (const [given, written] of cases) {
    await page.getByText('The end.').click()
    await page.keyboard.press('End')
    await page.keyboard.press('Enter')
    // The "x" stands in for plain text where a case has none. If it turned up in the file, the
    // wrong format would have been used.
    await pasteInto(page, { 'text/plain': 'x', ...given })
    await expect.poll(ending).toBe(written)
    // Below a table is a line to write on.
    const emptyLines = page.locator('.ProseMirror > p:has(> .ProseMirror-trailingBreak:only-child)')
    expect(await emptyLines.count()).toBe(written.startsWith('|') ? 1 : 0)
    // How many steps an undo takes differs between the cases, so it goes on until nothing is left,
    // but at most four times.
    for (let step = 0; (await ending()) && step < 4; step++) await page.keyboard.press('Control+z')
    expect(await ending()).toBe('')
  }

  await page.getByText('The end.').click()
  await page.keyboard.press('End')
  await page.keyboard.press('Enter')
  await pasteInto(page, { 'text/plain': '| a | b |\n|---|---|\n| 1 | 2 |' })
  const cell = page.locator('.ProseMirror td', { hasText: /^2$/ })
  await cell.click()
  await page.keyboard.press('End')
  // A blank line can't exist in a cell, so the two paragraphs have to become lines separated by
  // `<br>`.
  await pasteInto(page, { 'text/plain': ' one\n\ntwo' })
  await page.keyboard.press('Shift+Enter')
  await page.keyboard.type('three')
  expect(await ending()).toMatch(/\n\| 1 \| 2 one<br>two<br>three \|$/)
  await pasteInto(page, { 'text/html': grid, 'text/plain': 'x' })
  await page.keyboard.type('!')
  // Pasted into the second column, the grid of two by two adds a third column and another row. "A"
  // replaces what the cell held, and the "!" shows that the caret is behind the last pasted cell.
  expect(await ending()).toMatch(/\n\| 1 \| A \| B \|\n\| \| C \| D! \|$/)
})

test('the end of a long text is in sight once it is pasted', { timeout: 60_000 }, async () => {
  const page = await openDocument()
  await page.getByText('The end.').click()
  await page.keyboard.press('End')
  await pasteInto(page, { 'text/html': '<p>a <b>long</b> text</p>'.repeat(99) })
  // Measured from the top of the window, which is 1400 pixels high. 99 paragraphs at the end of
  // the document would put the caret below that without scrolling.
  const caretBottom = () => page.evaluate(() => getSelection()!.focusNode!.parentElement!.getBoundingClientRect().bottom)
  await expect.poll(caretBottom).toBeLessThanOrEqual(1400)
})

test('typed Markdown is converted', { timeout: 60_000 }, async () => {
  const page = await openDocument()
  await page.getByText('The end.').click()
  await page.keyboard.press('End')
  await page.keyboard.press('Enter')
  // Brackets within code must not become a link, and asterisks with spaces around them must stay
  // multiplication signs.
  await page.keyboard.type('See [the **old** plan](old.md), `[a](b)`, *not* 5 * 3 * 2.')
  await page.keyboard.press('Enter')
  await page.keyboard.type('---')
  await page.keyboard.press('Enter')
  await page.keyboard.type('below')
  await page.keyboard.press('Enter')
  await page.keyboard.type('- one')
  await page.keyboard.press('Enter')
  // Enter has already begun the next item. The "- " typed out of habit must not start another list
  // inside it.
  await page.keyboard.type('- two')
  await page.keyboard.press('Enter')
  await page.keyboard.press('Tab')
  await page.keyboard.type('deep')
  // The first makes an empty item, and the other two lead out of the two levels of the list.
  for (const _ of [1, 2, 3]) await page.keyboard.press('Enter')
  await page.keyboard.type('```c++')
  await page.keyboard.press('Enter')
  await page.keyboard.type('int a;')
  expect(await page.locator('.ProseMirror a[href="old.md"]').count()).toBeGreaterThan(0)
  expect(await fileOf(page)).toContain(
    'The end.\n\nSee [the **old** plan](old.md), `[a](b)`, *not* 5 * 3 * 2.\n\n---\n\nbelow\n\n- one\n- two\n  - deep\n\n```c++\nint a;\n```',
  )
})
