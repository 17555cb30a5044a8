/*
 * Drives the Markdown editor in a browser page with real mouse and keyboard events, for behaviour
 * that depends on layout, focus and timing. A test first opens a scene through `write`, which puts
 * a start text on the scene's disk and opens it from there. It then finds elements by their words
 * or role, acts on them, and compares either the Markdown on that disk or what is visible. The
 * disk is polled, because the text may arrive there some time after the last key.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { openScene } from '../../../../../../tests/browser/open-scene.ts'
import type { MarkdownEditorScene } from '../markdown-editor.scenes.tsx'

/**
 * Callbacks given to `evaluate` run inside the page, where the scene is a global. This type exists
 * only to reach it there.
 */
type InPage = typeof globalThis & { scene: MarkdownEditorScene }

/**
 * The text must be on the disk before "Open" is clicked, and the wait for `.ProseMirror` keeps a
 * test from typing before the editor exists.
 */
async function write(text: string) {
  const page = await openScene(import.meta.url, 'Written', {
    file: '../markdown-editor.scenes.tsx',
    // The library that draws formulas contains its own sanitizer, which works without a policy.
    expectedErrors: /TrustedTypePolicy with that name already exists/,
  })
  // The text is passed as an argument, because the callback runs in the page and can't see
  // variables of the test. `void` keeps the result of `Object.assign` from being sent back.
  await page.evaluate((start) => void Object.assign((globalThis as InPage).scene.disk, { text: start }), text)
  await page.getByRole('button', { name: 'Open' }).click()
  await page.locator('.ProseMirror').waitFor()
  return { page, onDisk: () => page.evaluate(() => (globalThis as InPage).scene.disk.text) }
}
/**
 * `hasText` matches part of a text and ignores case, so the words must be distinctive. If several
 * blocks match, the last one counts.
 */
const line = (page: Page, words: string) => page.locator('.ProseMirror').locator('p, h1, h2').filter({ hasText: words }).last()
const menu = (page: Page, name: string) => page.getByRole('menuitem', { name, exact: true })

/** Letters that choose a block, the text typed into it, and the resulting Markdown. */
const BLOCKS = [
  ['heading 2', 'Towns', '## Towns'],
  ['quote', 'Said', '> Said'],
  ['callout', 'Mind the step', '> [!NOTE]\n> Mind the step'],
  ['bullet', 'one', '- one'],
  ['table', 'Town', '| Town | | |\n| - | - | - |\n| | | |\n| | | |'],
  ['todo', 'pack', '- [ ] pack'],
  ['math', 'a^2', '$$\na^2\n$$'],
  ['diagram', '', '```mermaid\n```'],
  ['divider', 'Below', '---\n\nBelow'],
]

// In each round, Home and Enter push "End" down, and ArrowUp goes to the empty line this leaves
// above it. Each new block therefore lands below the previous ones, and the result has the order
// of `BLOCKS`.
test('every kind of block can be inserted with a slash, and is written as plain Markdown', async () => {
  const { onDisk, page } = await write('Start\n\nEnd\n')
  for (const [name, words] of BLOCKS) {
    await line(page, 'End').click()
    await page.keyboard.press('Home')
    await page.keyboard.press('Enter')
    await page.keyboard.press('ArrowUp')
    await page.keyboard.type(`/${name}`)
    await page.keyboard.press('Enter')
    await page.keyboard.type(words)
  }
  await expect.poll(onDisk).toBe(`Start\n\n${BLOCKS.map(([, , markdown]) => markdown).join('\n\n')}\n\nEnd\n`)
})

test('what is typed after adding a block stays, and a slash there still searches', async () => {
  const { onDisk, page } = await write('Start\n')
  // "Add below" opens the slash menu without a slash being typed, so the text that follows can be
  // either a search or plain words.
  const add = async (below: string) => {
    await line(page, below).hover()
    await page.getByRole('button', { name: 'Drag to move' }).click()
    await menu(page, 'Add below').click()
    await page.locator('.md-slash-menu').waitFor()
  }
  await add('Start')
  await page.keyboard.type('No')
  // `count` doesn't wait, so the menu must already be gone here. If it were open, the Enter below
  // could choose a block instead of starting a new line.
  expect(await page.locator('.md-slash-menu').count()).toBe(0)
  await page.keyboard.press('Enter')
  await page.keyboard.type('More')
  await add('More')
  await page.keyboard.type('/quote')
  await page.keyboard.press('Enter')
  await page.keyboard.type('Said')
  await expect.poll(onDisk).toBe('Start\n\nNo\n\nMore\n\n> Said\n')
})

test('blocks can be converted and moved by their handle, the toolbar and the keyboard, and undo reverts each step', async () => {
  const start = 'First\n\nSecond\n\n- one\n- two\n  - deep\n- three\n\nLast\n'
  const { onDisk, page } = await write(start)
  const press = async (...keys: string[]) => {
    for (const key of keys) await page.keyboard.press(key)
  }
  await line(page, 'First').click()
  // Selects from the start of "First" to the end of "Second", so that both become items of one
  // list.
  await press('Home', 'Shift+ArrowDown', 'Shift+End')
  await page.getByRole('toolbar').getByRole('button', { name: 'Turn into' }).click()
  await menu(page, 'Numbered list').click()
  await expect.poll(onDisk).toContain('1. First\n2. Second\n')

  await line(page, 'two').click()
  // Moves the item together with its nested list. "two" is then the first item, so turning it into
  // a heading leaves no part of the list above it.
  await press('Alt+ArrowUp')
  await expect.poll(onDisk).toContain('- two\n  - deep\n- one\n')
  await press('Control+/')
  await menu(page, 'Turn into').click()
  await menu(page, 'Heading 1').click()
  await expect.poll(onDisk).toContain('# two\n\n# deep\n\n- one\n- three\n')

  // The block moves to the line's position, even if the pointer is in the margin.
  await line(page, 'Last').hover()
  const grip = page.getByRole('button', { name: 'Drag to move' })
  await grip.hover()
  await page.mouse.down()
  const { x, y } = (await line(page, 'deep').boundingBox())!
  // Moves past the target first and then back up. The final height, 2 pixels below the top of
  // "deep", is in its upper half, so "Last" is dropped before it and not after it.
  await page.mouse.move(x - 20, y + 40, { steps: 4 })
  await page.mouse.move(x - 20, y + 2, { steps: 4 })
  await page.locator('.md-drop-line').waitFor()
  await page.mouse.up()
  await expect.poll(onDisk).toContain('# two\n\nLast\n\n# deep\n')
  // One undo for each change above: the numbered list, the move by keyboard, the heading and the
  // drag. If one of them took two steps in the history, the start text wouldn't be reached.
  for (let steps = 0; steps < 4; steps++) await press('Control+z')
  await expect.poll(onDisk).toBe(start)
})

test('floating elements stay visible at every edge of a narrow, zoomed pane', async () => {
  const { page } = await write(Array.from({ length: 30 }, (_, index) => `Line ${index} of some words`).join('\n\n'))
  await page
    .locator('[data-find-surface]')
    .evaluate((pane: HTMLElement) => Object.assign(pane.style, { width: '330px', height: '360px', zoom: '1.5' }))
  const pane = (await page.locator('[data-find-surface]').boundingBox())!
  // The whole box has to lie within the pane. The minimum height rules out an element that only
  // fits because it has collapsed.
  const isInView = async (selector: string) => {
    const box = (await page.locator(selector).boundingBox())!
    return (
      box.height > 50 &&
      box.x >= pane.x &&
      box.y >= pane.y &&
      box.x + box.width <= pane.x + pane.width &&
      box.y + box.height <= pane.y + pane.height
    )
  }
  for (const place of ['start', 'center', 'end'] as const) {
    const words = line(page, `Line ${{ start: 0, center: 15, end: 29 }[place]} of`)
    await words.evaluate((element, block) => element.scrollIntoView({ block }), place)
    await words.click({ clickCount: 3 })
    await page.locator('.md-selection-toolbar').waitFor()
    // Comparing the place as well makes a failure show at which edge it happened.
    expect([place, await isInView('.md-selection-toolbar')]).toEqual([place, true])
    await page.keyboard.press('End')
    await page.keyboard.press('Enter')
    await page.keyboard.type('/')
    await page.locator('.md-slash-menu').waitFor()
    expect([place, await isInView('.md-slash-menu')]).toEqual([place, true])
    await page.keyboard.press('Escape')
  }
})

test('words typed fast in a table with Tab and Enter each get their own cell, and Enter in an empty last row leaves it', async () => {
  const { onDisk, page } = await write('| Name | Age |\n| - | - |\n| Aart | 16 |\n\nEnd\n')
  await page.getByText('16', { exact: true }).click()
  await page.keyboard.press('End')
  await page.keyboard.press('Tab')
  // Words at even indexes are names and end with Tab, those at odd indexes are ages and end with
  // Enter. The delay between letters varies from 10 to 50 to 90 ms, so that cells change at
  // different typing speeds.
  for (const [at, word] of ['Amina', '14', 'Bram', '15', 'Zoë', '17'].entries()) {
    await page.keyboard.type(word, { delay: 10 + (at % 3) * 40 })
    await page.keyboard.press(at % 2 ? 'Enter' : 'Tab')
  }
  // Enter after "17" has already started another row. This second Enter leaves that empty row,
  // which must not remain in the Markdown, and "Below" goes between the table and "End".
  await page.keyboard.press('Enter')
  await page.keyboard.type('Below')
  await expect.poll(onDisk).toBe('| Name | Age |\n| - | - |\n| Aart | 16 |\n| Amina | 14 |\n| Bram | 15 |\n| Zoë | 17 |\n\nBelow\n\nEnd\n')
})

test('the toolbar leaves the view together with its selection, and a click below the outline goes to the text beside it', async () => {
  const { onDisk, page } = await write(`# One\n\n${Array.from({ length: 60 }, (_, at) => `Line ${at}.\n\n`).join('')}# Two\n`)
  const toolbar = page.getByRole('toolbar', { name: 'Selected text' })
  await line(page, 'Line 2.').dblclick({ position: { x: 8, y: 8 } })
  await toolbar.waitFor()
  await page.mouse.wheel(0, 900)
  await toolbar.waitFor({ state: 'hidden' })
  await page.mouse.wheel(0, -900)
  await toolbar.waitFor()

  // Measured only after scrolling back, because the click below needs the line's current height on
  // screen.
  const beside = await line(page, 'Line 9.').boundingBox()
  const outline = await page.getByRole('navigation', { name: 'Outline' }).boundingBox()
  await page.mouse.click((outline?.x ?? 0) + (outline?.width ?? 0) / 2, (beside?.y ?? 0) + 8)
  await page.keyboard.type(' More.')
  await expect.poll(onDisk).toContain('Line 9. More.\n')
})

test('Escape closes the toolbar over selected text, and the text stays selected', async () => {
  const { page } = await write('Start\n\nEnd\n')
  const toolbar = page.getByRole('toolbar', { name: 'Selected text' })
  await line(page, 'Start').dblclick()
  await toolbar.waitFor()
  await page.keyboard.press('Escape')
  // "detached" requires that the toolbar is removed, whereas "hidden" would also accept one that
  // is merely invisible.
  await toolbar.waitFor({ state: 'detached' })
  expect(await page.evaluate(() => getSelection()?.toString())).toBe('Start')
  // Escape dismisses the toolbar only for the selection as it was. Changing the selection shows it
  // again.
  await page.keyboard.press('Shift+ArrowLeft')
  await toolbar.waitFor()
})
