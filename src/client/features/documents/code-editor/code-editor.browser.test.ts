/*
 * Runs the editor in a browser page against a fake disk, which lives in that page as `scene.disk`.
 * Most tests start with `open`, which puts a text on the disk before it presses Open. Two writers
 * then meet: the person types through Playwright's keyboard, while `replace` writes through
 * `scene.put` as another program would. Results are checked on the screen and on the disk, and
 * because saves and updates arrive later, the tests wait or poll before they compare.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { openScene } from '../../../../../tests/browser/open-scene.ts'
import type { CodeEditorScene } from './code-editor.scenes.tsx'

type InPage = typeof globalThis & { scene: CodeEditorScene }
const TOWNS = Array.from({ length: 80 }, (_, index) => `const town${index} = 'Town ${index}'`).join('\n')

async function open(text = TOWNS, scene = 'Code', options: { expectedErrors?: RegExp } = {}) {
  const page = await openScene(import.meta.url, scene, options)
  // Only assigns fields of the disk object in the page. A write that an open editor has to notice
  // goes through `replace`, which calls `put`.
  const set = (disk: Partial<CodeEditorScene['disk']>) =>
    page.evaluate((next) => void Object.assign((globalThis as InPage).scene.disk, next), disk)
  await set({ text })
  await page.getByRole('button', { name: 'Open' }).click()
  await page.locator('.cm-line').first().waitFor()
  return {
    page,
    set,
    onDisk: () => page.evaluate(() => (globalThis as InPage).scene.disk.text),
    /** Another program writes the file. */
    replace: (before: string, after: string) =>
      page.evaluate(
        ([from, to]) => {
          // This function runs in the page and can't see the test's variables, so both texts are
          // passed in as arguments. Only the first match is replaced, and if there is none, the
          // same text is written again.
          const { disk, put } = (globalThis as InPage).scene
          put(disk.text.replace(from, to))
        },
        [before, after] as const,
      ),
    line: (words: string) => page.locator('.cm-line').filter({ hasText: words }),
  }
}
const typeAtEndOf = async (page: Page, words: string, typed: string) => {
  // The words must match exactly one line, because Playwright refuses to click when several
  // elements match.
  await page.locator('.cm-line').filter({ hasText: words }).click()
  await page.keyboard.press('End')
  await page.keyboard.type(typed)
}

test('an agent’s text appears around the caret, is highlighted, and stays when the person undoes', async () => {
  const { line, onDisk, page, replace } = await open()
  await typeAtEndOf(page, 'town5 ', ' // five')
  await replace('const town2 ', '// two\nconst town2 ')
  await line('// two').and(page.locator('.cm-lit-line')).waitFor()
  // `// two` and its line break are seven characters, as is `// five`. A caret that kept its old
  // offset would therefore put the `!` in front of `// five` instead of behind it.
  await page.keyboard.type('!')
  await expect.poll(onDisk).toContain("const town5 = 'Town 5' // five!\n")
  expect(await page.getByText('Merged another edit').count()).toBe(0)

  await replace("'Town 5' // five", "'Fünf' // five")
  await line('Fünf').waitFor()
  await replace("const town70 = 'Town 70'", "const town70 = 'Siebzig'")
  await page.getByRole('button', { name: 'Updated below' }).click()
  await line('Siebzig').waitFor()
  await page.getByRole('button', { name: 'Updated below' }).waitFor({ state: 'detached' })

  // Undo may take back only what the person typed, ` // five` and `!`. The three changes made by
  // `replace` must survive, even `Fünf`, which is on the same line as the typed text.
  for (let steps = 0; steps < 3; steps++) await page.keyboard.press('Control+z')
  await expect.poll(onDisk).toContain("const town5 = 'Fünf'\n")
  expect(await onDisk()).toContain('// two\n')
  expect(await onDisk()).toContain('Siebzig')
})

test('a typed closing bracket goes below the line that it closes', async () => {
  const { onDisk, page } = await open('let x = 0')
  // The grammar has arrived.
  await page.locator('.cm-line span').first().waitFor()
  // The typed text has no indentation. The two spaces before `x += 1` come from the editor, and
  // the `}` has to end up in the first column without a second bracket beside it.
  await typeAtEndOf(page, 'let x', '\nif (x) {\nx += 1\n}')
  await expect.poll(onDisk).toBe('let x = 0\nif (x) {\n  x += 1\n}')
})

test('if the person and an agent change the same line, both changes are kept and the person is told', async () => {
  const { onDisk, page, replace } = await open()
  await typeAtEndOf(page, 'town5 ', ' // five')
  // The pattern stops before the typed comment, so it matches whether or not ` // five` has been
  // saved by now.
  await replace("const town5 = 'Town 5'", "const town5 = 'Town 5' as const")
  await page.getByText('Merged another edit with yours').waitFor()
  // Both sides insert right after `'Town 5'`, so either order is a correct merge. The lookaheads
  // only require that both texts are on that line.
  await expect.poll(onDisk).toMatch(/^const town5 = 'Town 5'(?= .*as const)(?= .*\/\/ five).*$/m)
})

test('an unfinished character of an input method does not wait for others’ changes', async () => {
  const { onDisk, page, replace } = await open('one\ntwo\n')
  await page.locator('.cm-line').first().click()
  await page.keyboard.press('End')
  // Playwright's keyboard can't leave a composition open, so the input method is driven through
  // Chromium's own protocol.
  const keyboard = await page.context().newCDPSession(page)
  await keyboard.send('Input.imeSetComposition', { text: 'に', selectionStart: 1, selectionEnd: 1 })
  await replace('one', 'zero\none more')
  // The composition stays open during this wait, so the other program's change arrives in the
  // middle of it.
  await page.waitForTimeout(700)
  await keyboard.send('Input.imeSetComposition', { text: 'にほ', selectionStart: 2, selectionEnd: 2 })
  await page.waitForTimeout(300)
  await keyboard.send('Input.insertText', { text: '日本' })
  // `insertText` commits the composition, so `日本` takes the place of `にほ` and no unfinished
  // character may remain on the disk. Both writers added text at the end of `one`, so either order
  // is accepted.
  await expect.poll(onDisk).toMatch(/^zero\none(?: more日本|日本 more)\ntwo\n$/)
})

test('what does not fit on a full disk stays on screen, and is offered when the file is opened again', async () => {
  const { line, onDisk, page, set } = await open('one\ntwo\n', 'Prose', { expectedErrors: /./ })
  // The refusal is set before the typing, so that no save can succeed first.
  await set({ refusal: 'ENOSPC: no space left on device' })
  await typeAtEndOf(page, 'one', ' and a half')
  await page.getByText('Your changes aren’t saved.').waitFor()
  await page.getByRole('button', { name: 'Close' }).first().click()
  await page.locator('.cm-line').first().waitFor({ state: 'detached' })
  // The file changes while it is closed, and `one` moves from the first line to the second.
  // Putting the text back must find the new place and keep `zero`.
  await set({ refusal: '', text: 'zero\none\ntwo\n' })
  await page.getByRole('button', { name: 'Open' }).click()
  await page.getByText('Your latest text here wasn’t saved: “and a half”').waitFor()
  // Opening the file only offers the lost text. Nothing is written until the person chooses to put
  // it back.
  expect(await onDisk()).toBe('zero\none\ntwo\n')
  await page.getByRole('button', { name: 'Put back' }).click()
  await line('one and a half').waitFor()
  await expect.poll(onDisk).toBe('zero\none and a half\ntwo\n')
})

test('the notice that changes could not be saved goes once they are', async () => {
  const { onDisk, page, set } = await open('one\n', 'Prose', { expectedErrors: /./ })
  await set({ refusal: 'ENOENT: no such file or directory' })
  await typeAtEndOf(page, 'one', ' two')
  const notice = page.getByText('Couldn’t save your changes')
  // A notice under the pointer doesn't close by itself.
  await notice.hover()
  await set({ refusal: '' })
  // One more key leads to another save, which must carry the refused ` two` as well as the `!`.
  await page.keyboard.type('!')
  await expect.poll(onDisk).toBe('one two!\n')
  await notice.waitFor({ state: 'detached' })
})

test('each line is displayed in the direction of its script', async () => {
  const { page } = await open('مرحبا بالعالم\nhello\nשלום\n', 'Prose')
  // The text ends with a line break, so there is a fourth, empty line, which is displayed from
  // left to right.
  const directions = page.locator('.cm-line').evaluateAll((lines) => lines.map((line) => getComputedStyle(line).direction))
  expect(await directions).toEqual(['rtl', 'ltr', 'rtl', 'ltr'])
})

test.each([
  ['that no save could give back', { saveable: false }, 'Tesselwick can’t save files in this text format, so this one opens read only.'],
  ['that the account may not change', { isLocked: true }, 'You can read this file, but you don’t have permission to change it.'],
])('a text %s is read-only, and follows its file', async (_, found, note) => {
  const { line, page, replace, set } = await open('one\n', 'Prose')
  // `open` has already shown the file as writable. It is closed and opened again so that the
  // editor starts with the changed facts.
  await page.getByRole('button', { name: 'Close' }).click()
  await set(found)
  await page.getByRole('button', { name: 'Open' }).click()
  await page.getByText(note).waitFor()
  await page.locator('.cm-line').first().click()
  await page.keyboard.type('no')
  await replace('one', 'two')
  await line('two').waitFor()
  // The exact comparison proves two things: the typed `no` never got into the text, and the other
  // program's change did.
  expect(await page.locator('.cm-line').allTextContents()).toEqual(['two', ''])
})

test('find searches the whole file, and a longer word keeps its position', async () => {
  // In the file this reads `C:\new`. A search that took the backslash and the `n` for a line break
  // would not find the selected line, so `1 of 1` below shows that it is searched for literally.
  const text = `// C:\\new\n${TOWNS}`
  const { line, onDisk, page } = await open(text)
  const search = page.getByRole('search')
  await line('C:').click()
  await page.keyboard.press('Home')
  await page.keyboard.press('Shift+End')
  await page.evaluate(() => (globalThis as InPage).scene.find())
  await search.getByText('1 of 1').waitFor()
  await page.keyboard.press('Escape')

  await line('town20 ').click()
  // The next key already goes to the search field.
  const hasKeyboard = await page.evaluate(() => {
    ;(globalThis as InPage).scene.find()
    // The focus is checked in the same call as `find`, without waiting, so it must have moved
    // synchronously.
    return document.activeElement?.closest('[role=search], search') !== null
  })
  expect(hasKeyboard).toBe(true)
  await page.keyboard.type('town3')
  // `town3` matches itself and `town30` to `town39`, eleven in all. Counting starts from the caret
  // in `town20`, so the first match after it is `town30`, the second of the file. Typing `0`
  // narrows the search to that word, and the selection stays on it.
  await search.getByText('2 of 11').waitFor()
  expect(await page.locator('[data-find-mark]').count()).toBe(11)
  await page.keyboard.type('0')
  await search.getByText('1 of 1').waitFor()
  expect(await page.locator('.cm-searchMatch-selected').textContent()).toBe('town30')
  await page.getByRole('textbox', { name: 'Replace with' }).fill('city')
  await page.getByRole('button', { name: 'Replace all' }).click()
  await expect.poll(onDisk).toContain("const city = 'Town 30'")
  await page.keyboard.press('Escape')
  await search.waitFor({ state: 'detached' })
  // A single undo must take back the whole replacement, and the disk must follow.
  await page.keyboard.press('Control+z')
  await expect.poll(onDisk).toBe(text)
})

test('text that the person asks about stays marked while others write around it, and a deleted one is reported', async () => {
  const { page, replace } = await open()
  const ask = async (line: string, words: string) => {
    await page.locator('.cm-line').filter({ hasText: line }).click()
    await page.keyboard.press('Home')
    // Home and Shift+End select the line without its line break, which is why the excerpts below
    // contain none.
    await page.keyboard.press('Shift+End')
    await page.keyboard.press('Control+Shift+A')
    await page.getByRole('textbox', { name: 'What should be done here' }).fill(words)
    await page.keyboard.press('Enter')
  }
  const marks = () => page.locator('.cm-ask-mark').allTextContents()
  const numbers = () => page.locator('.cm-ask-number').allTextContents()
  await ask('town3 ', 'Make it Oslo')
  // The focus is back in the text.
  await page.keyboard.press('Escape')
  await ask('town5 ', 'Take it out')
  await expect.poll(numbers).toEqual(['1', '2'])
  const asked = () => page.evaluate(() => (globalThis as InPage).scene.asked())
  const [first, second] = await asked()
  expect(first).toMatchObject({ excerpt: "const town3 = 'Town 3'", instruction: 'Make it Oslo', target: 'line 4' })
  expect(second).toMatchObject({ instruction: 'Take it out', target: 'line 6' })

  // This adds two lines at the top, so the targets move from 4 and 6 to 6 and 8 while the marked
  // words stay the same.
  await replace('const town0 ', '// The tour\n\nconst town0 ')
  await page.getByText('// The tour').waitFor()
  expect(await marks()).toEqual(["const town3 = 'Town 3'", "const town5 = 'Town 5'"])
  await expect.poll(async () => (await asked()).map(({ target }) => target)).toEqual(['line 6', 'line 8'])
  // The whole marked line goes. Its mark disappears from the text, but the comment is still listed
  // under its number.
  await replace("const town5 = 'Town 5'\n", '')
  await page.getByTitle('Comment 2: the marked text is gone').waitFor()
  expect(await marks()).toEqual(["const town3 = 'Town 3'"])

  await page.getByRole('button', { name: 'Close' }).click()
  // Another line is added above the mark while the editor is closed. After opening, the mark must
  // be on the same words, although they are now one line further down.
  await replace('// The tour', '// The tour\n// of next year')
  await page.getByRole('button', { name: 'Open' }).click()
  await expect.poll(marks).toEqual(["const town3 = 'Town 3'"])
})

test('a tab says how old a missed change is, and updates a table in a read-only encoding', async () => {
  const page = await openScene(import.meta.url, 'Tab')
  const show = (next: Parameters<CodeEditorScene['show']>[0]) => page.evaluate((shown) => (globalThis as InPage).scene.show(shown), next)
  const put = (text: string, disk: Partial<CodeEditorScene['disk']> = {}) =>
    page.evaluate(
      ([written, facts]) => {
        // The facts are set before `put`, so whoever reads the file because of that write finds
        // them already changed.
        const { scene } = globalThis as InPage
        Object.assign(scene.disk, facts)
        scene.put(written)
      },
      [text, disk] as const,
    )
  await put('Ghent')
  await show({ filename: 'tour.ts' })
  await page.locator('.cm-line').waitFor()
  // The next write happens while the tab is down, so the tab learns of it only after it is up
  // again.
  await show({ isUp: false })
  // Moves the page's clock ten minutes ahead. The change is then dated five minutes before that
  // moment, and this is the age that the tab has to show, not the time since it noticed.
  const now = await page.evaluate(() => {
    const real = Date.now
    Date.now = () => real() + 600_000
    return Date.now()
  })
  // A busy computer takes a while to read the file again.
  await put('Leuven', { modifiedAt: now - 300_000, readsFor: 2100 })
  await show({ isUp: true })
  await page.getByText('Updated 5 minutes ago').waitFor()

  await put('Stop,Cost\nGhent,12', { saveable: false })
  await show({ filename: 'costs.csv' })
  const note = page.getByText('so this one opens read only')
  await note.waitFor()
  // Until the table is there, the previous file's view stays visible, which has the same note.
  await page.getByRole('gridcell', { name: 'Ghent' }).waitFor()
  const updated = page.getByRole('status').filter({ hasText: 'Updated' })
  // It disappears after seconds, so watch for it from the start.
  const isTold = updated.waitFor()
  await put('Stop,Cost\nLeuven,12')
  await Promise.all([isTold, page.getByRole('gridcell', { name: 'Leuven' }).waitFor()])
  // The new value must replace the old one, not appear beside it.
  expect(await page.getByText('Ghent').count()).toBe(0)
  // The text is unchanged here. The note has to go merely because the file can now be saved.
  await put('Stop,Cost\nLeuven,12', { saveable: true })
  await note.waitFor({ state: 'detached' })

  const drawn = { body: '<svg xmlns="http://www.w3.org/2000/svg" width="9" height="9"/>', contentType: 'image/svg+xml' }
  // Each request to this host gets the same small drawing, so the test needs no server for the
  // picture.
  await page.route('https://files.test/**', (route) => route.fulfill(drawn))
  await show({ filename: 'map.svg' })
  await page.getByRole('img', { name: 'map.svg' }).waitFor()
  await page.waitForTimeout(300)
  // Recording starts after the picture has loaded and settled, so the list holds only requests
  // that the removal causes.
  const loads: string[] = []
  page.on('request', (request) => loads.push(request.url()))
  await put('gone', { modifiedAt: -1 })
  await page.waitForTimeout(300)
  expect([loads, await updated.count()], 'what was read of a file that has gone stays as it was').toEqual([[], 0])
  await put('drawn anew')
  await updated.waitFor()

  // Each file is shown while it is missing, and has to appear by itself once it is written,
  // without being opened again.
  for (const filename of ['plan.txt', 'plan.md', 'plan.csv']) {
    await put('', { modifiedAt: -1 })
    await show({ filename })
    await page.getByText('No such file').waitFor()
    await put('There at last')
    await page.getByText('There at last').waitFor()
    expect(await page.getByText('No such file').count()).toBe(0)
  }
})

test('the line at the caret stays where it is while the width and the zoom change', async () => {
  // The lines differ in length: `Town 9` has no extra words, while `Town 8` has eight times 25
  // characters. A new width therefore wraps the lines above the caret differently and changes
  // their height.
  const { line, page } = await open(
    Array.from({ length: 300 }, (_, at) => `Town ${at}: ${'a street and its houses, '.repeat(at % 9)}`).join('\n'),
  )
  // Ancestors come before their descendants in document order, so the last match is the innermost
  // frame around the editor.
  const frame = page
    .locator('.bg-background')
    .filter({ has: page.locator('.cm-editor') })
    .last()
  // The wheel scrolls what is under the pointer, so the pointer has to be over the text first.
  await line('Town 3:').hover()
  await page.mouse.wheel(0, 4000)
  await line('Town 3:').waitFor({ state: 'detached' })
  await page.waitForTimeout(300)
  const box = await frame.boundingBox()
  await page.mouse.click((box?.x ?? 0) + 200, (box?.y ?? 0) + 250)
  await page.waitForTimeout(200)
  // Measured from the top of the frame, so that a move of the frame itself doesn't count.
  const caretTop = () =>
    frame.evaluate((element) => {
      const [caret] = getSelection()?.getRangeAt(0).getClientRects() ?? []
      return caret && caret.top - element.getBoundingClientRect().top
    })
  const before = (await caretTop()) ?? 0
  // The click was 250 pixels below the frame's top. A caret that wasn't found counts as 0 and
  // fails here.
  expect(before).toBeGreaterThan(200)
  for (const style of ['width: 400px', 'width: 600px; zoom: 1.25', '']) {
    await frame.evaluate((element, next) => element.setAttribute('style', next), style)
    await page.waitForTimeout(300)
    // Each step is compared with the first position rather than the previous one, so small shifts
    // can't add up unnoticed.
    expect(Math.abs(((await caretTop()) ?? 0) - before)).toBeLessThan(12)
  }
})
