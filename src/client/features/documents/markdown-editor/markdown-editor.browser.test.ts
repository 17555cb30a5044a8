import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { openScene, type SceneOptions } from '../../../../../tests/browser/open-scene.ts'
import type { MarkdownEditorScene } from './markdown-editor.scenes.tsx'

type InPage = typeof globalThis & { scene: MarkdownEditorScene }

const TOUR = `---
title: The tour
---

# The __tour__

We leave on *Friday*, with [the plan][plan]
in hand.

* Ghent
* Bruges

| Town | Nights |
|------|-------:|
| Ghent | 2 |

${Array.from({ length: 40 }, (_, day) => `Day ${day} is a long one.`).join('\n\n')}

[plan]: plan.md
`

async function open(text = TOUR, options: SceneOptions = {}, shown = '.ProseMirror') {
  const page = await openScene(import.meta.url, 'Written', options)
  const set = (disk: Partial<MarkdownEditorScene['disk']>) =>
    page.evaluate((next) => void Object.assign((globalThis as InPage).scene.disk, next), disk)
  await set({ text })
  const editor = page.locator('.ProseMirror')
  const toggle = page.getByRole('button', { name: /^(?:Open|Close)$/ }).first()
  await toggle.click()
  await page.locator(shown).waitFor()
  return {
    page,
    set,
    toggle,
    editor,
    asked: () => page.evaluate(() => (globalThis as InPage).scene.asked()),
    disk: () => page.evaluate(() => (globalThis as InPage).scene.disk),
    onDisk: () => page.evaluate(() => (globalThis as InPage).scene.disk.text),
    /** Another program writes the file. */
    replace: (before: string, after: string) =>
      page.evaluate(
        ([from, to]) => {
          const { disk, put } = (globalThis as InPage).scene
          put(disk.text.replace(from, to))
        },
        [before, after] as const,
      ),
    line: (words: string) => editor.locator('p, h1, li').filter({ hasText: words }).last(),
  }
}
const typeAtEndOf = async (page: Page, words: string, typed: string) => {
  const block = page.locator('.ProseMirror').locator('p, h1').filter({ hasText: words }).last()
  await block.scrollIntoViewIfNeeded()
  const { height } = (await block.boundingBox())!
  await block.click({ position: { x: 5, y: height - 5 } })
  await page.keyboard.press('End')
  await page.keyboard.type(typed)
}

test('opening, scrolling and closing a document write nothing, and typing only changes its own paragraph', async () => {
  const { disk, editor, onDisk, page, toggle } = await open()
  await expect.poll(() => page.getByRole('textbox', { name: 'tour.md' }).count()).toBe(1)
  await page.mouse.move(400, 400)
  await page.mouse.wheel(0, 3000)
  await page.waitForTimeout(300)
  await editor.locator('p').last().click()
  await toggle.click()
  await editor.waitFor({ state: 'detached' })
  expect(await disk()).toMatchObject({ text: TOUR, writes: 0 })
  await toggle.click()
  await typeAtEndOf(page, 'We leave', '!')
  await expect.poll(onDisk).toBe(TOUR.replace('in hand.', 'in hand.!'))
})

test('Ctrl+End leads behind the text of the last footnote', async () => {
  const text = 'The tour[^1] is long[^2].\n\n[^1]: In May.\n\n[^2]: Ten days.\n'
  const { onDisk, page } = await open(text)
  await page.getByText('is long').click()
  await page.keyboard.press('Control+End')
  await page.keyboard.type(' Or nine.')
  await expect.poll(onDisk).toBe(text.replace('Ten days.', 'Ten days. Or nine.'))
})

test('in a long document, the shortcuts for its ends reach the very ends, and select up to them', async () => {
  const text = `${Array.from({ length: 500 }, (_, day) => `Day ${day} ${'is a long one. '.repeat(day % 9)}`.trim()).join('\n\n')}\n`
  const { editor, onDisk, page } = await open(text)
  await editor.getByText('Day 0').click()
  await page.keyboard.press('Control+End')
  await page.keyboard.type('!')
  await expect.poll(onDisk).toBe(text.replace(/\n$/, '!\n'))
  const last = editor.locator('p').last()
  expect(await last.evaluate((block) => block.getBoundingClientRect().bottom < innerHeight)).toBe(true)
  await page.keyboard.press('Control+Home')
  await page.keyboard.press('End')
  await page.keyboard.press('Control+Shift+End')
  await page.keyboard.type('.')
  await expect.poll(onDisk).toBe('Day 0.\n')
})

test('an agent’s text appears around the caret, is highlighted, and stays when the person undoes', async () => {
  const { line, onDisk, page, replace } = await open()
  await typeAtEndOf(page, 'Day 2 is', ' Two')
  await replace('Day 1 is', 'Day one is')
  await page.locator('.agent-flash').filter({ hasText: 'Day one' }).waitFor()
  expect(await page.locator('.agent-flash').count()).toBe(1)
  await replace('* Bruges', '* Bruges by train')
  await page.locator('.agent-flash').filter({ hasText: 'by train' }).waitFor()
  expect(await page.locator('.agent-flash').allInnerTexts()).toEqual(['Bruges by train'])
  await page.keyboard.type('!')
  await expect.poll(onDisk).toContain('Day 2 is a long one. Two!\n')
  await replace('Day 39 is', 'Day last is')
  await page.getByRole('button', { name: 'Updated below' }).click()
  await line('Day last').waitFor()
  await page.getByRole('button', { name: 'Updated below' }).waitFor({ state: 'detached' })
  for (let steps = 0; steps < 3; steps++) await page.keyboard.press('Control+z')
  await expect
    .poll(onDisk)
    .toBe(TOUR.replace('Day 1 is', 'Day one is').replace('* Bruges', '* Bruges by train').replace('Day 39 is', 'Day last is'))
})

test('next to words that an agent changes too, the person’s text wins, and a notice says so', async () => {
  const { onDisk, page, replace } = await open()
  await typeAtEndOf(page, 'Day 2 is', ' Two')
  await replace('Day 2 is a long one', 'Day 2 is a short one')
  await page.getByText('Kept your version').waitFor()
  await page.getByText('A block you are editing was also changed elsewhere, so your version was kept.').waitFor()
  await expect.poll(onDisk).toContain('Day 2 is a long one. Two\n')
  await page.context().grantPermissions(['clipboard-read', 'clipboard-write'])
  await page.getByRole('button', { name: 'Copy the other' }).click()
  await expect.poll(() => page.evaluate(() => navigator.clipboard.readText())).toBe('Day 2 is a short one.')
})

test('an unfinished character of an input method does not wait for others’ changes', async () => {
  const { editor, onDisk, page, replace } = await open('one\n\ntwo\n')
  await editor.locator('p').first().click()
  await page.keyboard.press('End')
  const keyboard = await page.context().newCDPSession(page)
  await keyboard.send('Input.imeSetComposition', { text: 'に', selectionStart: 1, selectionEnd: 1 })
  await replace('one', 'zero\n\none')
  await page.waitForTimeout(700)
  await keyboard.send('Input.imeSetComposition', { text: 'にほ', selectionStart: 2, selectionEnd: 2 })
  await page.waitForTimeout(300)
  await keyboard.send('Input.insertText', { text: '日本' })
  await expect.poll(onDisk).toBe('zero\n\none日本\n\ntwo\n')
})

test('what does not fit on a full disk stays on the page, and is offered when the file is opened again', async () => {
  const { editor, line, onDisk, page, set, toggle } = await open('one\n\ntwo\n', { expectedErrors: /./ })
  await set({ refusal: 'ENOSPC: no space left on device' })
  await typeAtEndOf(page, 'one', ' and a half')
  await page.getByText('Your changes aren’t saved.').waitFor()
  // If the person tries again, the error is shown again.
  const reason = page.getByText('Couldn’t save your changes')
  await page.getByRole('button', { name: 'Dismiss' }).click()
  await reason.waitFor({ state: 'detached' })
  await page.getByRole('button', { name: 'Try again' }).click()
  await reason.waitFor()
  await toggle.click()
  await editor.waitFor({ state: 'detached' })
  await set({ refusal: '', text: 'zero\n\none\n\ntwo\n' })
  await toggle.click()
  await page.getByText('Your latest text here wasn’t saved: “and a half”').waitFor()
  expect(await onDisk()).toBe('zero\n\none\n\ntwo\n')
  await page.getByRole('button', { name: 'Put back' }).click()
  await line('one and a half').waitFor()
  await expect.poll(onDisk).toBe('zero\n\none and a half\n\ntwo\n')
})

test('the notice that changes could not be saved goes once they are, and comes with each new failure', async () => {
  const { onDisk, page, set } = await open('one\n', { expectedErrors: /./ })
  const notice = page.getByText('Couldn’t save your changes')
  await set({ refusal: 'ENOENT: no such file or directory' })
  await typeAtEndOf(page, 'one', ' two')
  for (const key of ['!', '?']) {
    // A notice under the pointer doesn't close by itself.
    await notice.hover()
    await set({ refusal: '' })
    await page.keyboard.type(key)
    await expect.poll(onDisk).toContain(key)
    await notice.waitFor({ state: 'detached' })
    await set({ refusal: 'ENOENT: no such file or directory' })
    await page.keyboard.type(key)
  }
})

test.each([
  ['the source of HTML', 'A remark', '<!-- Ours: 49 seats -->', '---\nplace: { town: Ghent }\n---\n\n<!-- Ours: 49 seats -->\n'],
  ['a property that isn’t valid', 'Value of place', 'place: [Ghent, Bruges', '---\nplace: [Ghent, Bruges\n---\n\n<!-- A remark -->\n'],
])('after a crash, %s that was being typed is offered when the file is opened again', async (_what, place, typed, expected) => {
  const text = '---\nplace: { town: Ghent }\n---\n\n<!-- A remark -->\n'
  const { page: crashed } = await open(text)
  await crashed.getByText(place).or(crashed.getByLabel(place)).click()
  await crashed.getByRole('textbox', { name: /source$/ }).fill(typed)
  await crashed.waitForTimeout(500)
  const { onDisk, page } = await open(text)
  await crashed.close()
  await page.getByText('Your latest text here wasn’t saved').waitFor()
  await page.getByRole('button', { name: 'Put back' }).click()
  await expect.poll(onDisk).toBe(expected)
})

test('a document that could not be saved without losses is read-only until it can', async () => {
  const { editor, onDisk, page, replace, set, toggle } = await open('one\n', { expectedErrors: /text format/ })
  await typeAtEndOf(page, 'one', ' two')
  await set({ saveable: false })
  await replace('one', 'eins')
  await page.getByText('so this one opens read only').waitFor()
  await page.getByText('Only read').waitFor()
  expect(await editor.count()).toBe(0)
  await set({ saveable: true })
  await replace('eins', 'uno')
  await editor.waitFor()
  await page.getByText('Your latest text here wasn’t saved: “two”').waitFor()

  // A message to send is shown as one, and can be edited if the person chooses to.
  await toggle.click()
  await set({ text: 'To: Ann\n\nHello\n' })
  await toggle.click()
  await page.getByText('Only read').waitFor()
  await page.getByRole('button', { name: 'Edit', exact: true }).click()
  await page.locator('.cm-line', { hasText: 'To: Ann' }).click()
  await page.keyboard.press('End')
  await page.keyboard.type('a')
  await expect.poll(onDisk).toBe('To: Anna\n\nHello\n')
})

test('text with a comment stays marked while others write around it', async () => {
  const { asked, editor, page, replace } = await open()
  const ask = async (words: string, instruction: string) => {
    await editor.locator('p').filter({ hasText: words }).click()
    await page.keyboard.press('Home')
    await page.keyboard.press('Shift+End')
    await page.keyboard.press('Control+Shift+A')
    await page.getByRole('textbox', { name: 'What should be done here' }).fill(instruction)
    await page.keyboard.press('Enter')
  }
  const marks = () => page.locator('.md-ask-mark').allTextContents()
  await ask('Day 2 is', 'Make it shorter')
  await ask('Day 4 is', 'Take it out')
  await expect.poll(() => page.locator('.md-ask-number').allTextContents()).toEqual(['1', '2'])
  expect(await asked()).toMatchObject([
    { excerpt: 'Day 2 is a long one.', instruction: 'Make it shorter', target: 'Paragraph · line 21' },
    { instruction: 'Take it out', target: 'Paragraph · line 25' },
  ])
  await replace('Day 0 is', 'Early on\n\nDay 0 is')
  await page.getByText('Early on').waitFor()
  expect(await marks()).toEqual(['Day 2 is a long one.', 'Day 4 is a long one.'])
  await expect.poll(async () => (await asked()).map(({ target }) => target)).toEqual(['Paragraph · line 23', 'Paragraph · line 27'])
  await replace('Day 4 is a long one.\n\n', '')
  await page.getByTitle('Comment 2: the marked text is gone').waitFor()
})

test('the first line can be selected by keyboard and asked about just after the document got the focus', async () => {
  const { editor, page } = await open('# First line\n\nSecond\n')
  await editor.locator('h1').click()
  for (const key of ['Home', 'Shift+End', 'Control+Shift+A']) await page.keyboard.press(key)
  await expect.poll(() => page.getByRole('dialog').getAttribute('aria-label')).toBe('Comment on Heading · line 1')
})

test('an empty file can be written in directly', async () => {
  const { editor, onDisk, page } = await open('')
  await page.mouse.click(400, 500)
  await page.keyboard.type('Hello')
  await page.keyboard.press('Enter')
  await page.keyboard.type('# Later')
  await expect.poll(onDisk).toBe('Hello\n\n# Later\n')
  expect(await editor.locator('h1').textContent()).toBe('Later')
})

test.each([
  ['too long', 'A long line of words.\n\n'.repeat(25_000)],
  ['nested too deep', `${'> '.repeat(20_000)}deep\n`],
])('a text that is %s for a page opens as plain text', async (_, text) => {
  const { editor, page } = await open(text, {}, '.cm-content')
  expect(await editor.count()).toBe(0)
  expect(await page.locator('.cm-line').first().textContent()).toMatch(/^(?:A long|> > )/)
})

test('the shortcuts for the ends of a document work into code blocks and out of them', async () => {
  const { onDisk, page } = await open('```js\nfirst()\n```\n\nWords between.\n\n```js\nlast()\n```\n')
  await typeAtEndOf(page, 'Words between', '!')
  await page.keyboard.press('Control+End')
  await page.keyboard.type('+1')
  await page.keyboard.press('Control+Home')
  await page.keyboard.type('2+')
  await page.keyboard.press('Control+End')
  await page.keyboard.type('+3')
  await expect.poll(onDisk).toBe('```js\n2+first()\n```\n\nWords between.!\n\n```js\nlast()+1+3\n```\n')
})
