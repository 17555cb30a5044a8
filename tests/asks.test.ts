/*
 * Follows comments on a code file and a PDF from the selection to the message that is sent,
 * through a change, a restart and a move to an existing chat. The files are written to the app's
 * home and opened under Files, where selecting text and saying what to do makes a comment. The
 * request that reaches the provider then has to name both places with their text. At the end, a
 * sent comment must still find its line in a file that has changed since.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import type { Page } from 'playwright-core'
import { expect, test, vi } from 'vitest'
import { connectProvider, restart, say, startChatApp } from './app/chat-app.ts'

const TOUR = "const town = 'Oslo'\nconst days = 3\nconst coach = 'Blue Line'\n"

/**
 * Builds a PDF of one page with this line on it. Positions are counted in characters, which equal
 * bytes only for ASCII, and the line goes in unescaped, so it must not contain brackets or
 * backslashes.
 */
function pdfOf(line: string): string {
  const content = `BT /F1 24 Tf 72 700 Td (${line}) Tj ET`
  // The order matters: an object's number is its index plus one, and references such as `4 0 R`
  // rely on that.
  const objects = [
    '<< /Type /Catalog /Pages 2 0 R >>',
    '<< /Type /Pages /Kids [3 0 R] /Count 1 >>',
    '<< /Type /Page /Parent 2 0 R /MediaBox [0 0 612 792] /Contents 4 0 R /Resources << /Font << /F1 5 0 R >> >> >>',
    `<< /Length ${content.length} >>\nstream\n${content}\nendstream`,
    '<< /Type /Font /Subtype /Type1 /BaseFont /Helvetica >>',
  ]
  let file = '%PDF-1.4\n'
  const starts = objects.map((object, index) => {
    // Noted before the object is appended. The first one starts at 9, right after the header, and
    // gets the entry `0000000009 00000 n`.
    const start = file.length
    file += `${index + 1} 0 obj\n${object}\nendobj\n`
    return `${String(start).padStart(10, '0')} 00000 n \n`
  })
  const table = `xref\n0 ${objects.length + 1}\n0000000000 65535 f \n${starts.join('')}`
  // The table isn't part of `file` yet, so the length of `file` is the position where the table
  // begins.
  return `${file}${table}trailer\n<< /Size ${objects.length + 1} /Root 1 0 R >>\nstartxref\n${file.length}\n%%EOF`
}

const up = (window: Page) => window.locator('[data-app-tab-active]')
const pills = (window: Page) => up(window).locator('[data-slot=marked-asks] [data-slot=ask-chip]')
async function openInFiles(window: Page, ...names: string[]) {
  await window.getByRole('navigation', { name: 'Places', exact: true }).getByRole('button', { name: 'Files' }).click()
  for (const name of names) await up(window).locator(`[data-file-system-item="${name}"]`).dblclick()
}
/**
 * `fill` replaces what the field holds, so this also serves to change a comment that is opened
 * again.
 */
async function sayHere(window: Page, words: string) {
  await window.getByRole('textbox', { name: 'What should be done here' }).fill(words)
  await window.keyboard.press('Enter')
}

test('what a person asks at places in their files goes with one message, and outlives a restart', async () => {
  const started = await startChatApp()
  const { provider } = started
  let { app, window } = started
  await connectProvider(window, provider)
  provider.answer('Hello.')
  await say(window, 'Good morning')
  await up(window).getByText('Hello.').waitFor()

  const desk = path.join(app.home, 'Desk')
  mkdirSync(desk)
  writeFileSync(path.join(desk, 'tour.ts'), TOUR)
  writeFileSync(path.join(desk, 'plan.pdf'), pdfOf('We leave on Monday'))
  await openInFiles(window, 'Desk/', 'Desk/tour.ts')
  await up(window).locator('.cm-line').nth(1).click()
  for (const key of ['Home', 'Shift+End', 'Control+Shift+A']) await window.keyboard.press(key)
  await sayHere(window, 'Make it four')

  await up(window).locator('[data-file-system-item="Desk/plan.pdf"]').click()
  const page = up(window).locator('[data-pdf-page-index="0"]')
  await page.locator('img').first().waitFor()
  const { height, width, x, y } = (await page.boundingBox())!
  // The page is 612 by 792 points, scaled to the size on screen. The text's baseline is 700 points
  // from the bottom and so 92 from the top; 86 runs through the letters. On a page 1188 pixels
  // high, that is 129 pixels down.
  const line = y + (height * 86) / 792
  const button = window.locator('[data-ask-selection] button')
  // The page's letters are known a moment after its picture.
  await vi.waitFor(async () => {
    // The text begins at 72 points and ends before 330, so the drag covers the whole line.
    await window.mouse.move(x + (width * 73) / 612, line)
    await window.mouse.down()
    await window.mouse.move(x + (width * 330) / 612, line, { steps: 10 })
    await window.mouse.up()
    // The short timeout makes a try fail soon if no button appears, so that the whole drag is
    // repeated.
    await button.click({ timeout: 500 })
  }, 20_000)
  await sayHere(window, 'Say Tuesday')
  await window.getByRole('button', { name: 'Add 2 comments to new chat' }).click()
  await pills(window)
    .getByRole('button', { name: /^Comment 1 on tour.ts/ })
    .click()
  await sayHere(window, 'Make it five')
  await pills(window).getByText('Make it five').waitFor()

  ;({ app, window } = await restart(app))
  await pills(window).getByText('Make it five').waitFor()
  await up(window).getByRole('button', { name: 'Move comments' }).press('Enter')
  await window.getByRole('menuitem', { name: 'Spring tour' }).press('Enter')
  // The greeting shows that the comments were moved to the chat from the beginning of the test.
  await up(window).getByText('Hello.').waitFor()
  await pills(window).nth(1).waitFor()
  provider.answer('Done.')
  await say(window, 'Do these')
  await up(window).getByText('Done.').waitFor()
  expect(await pills(window).count()).toBe(0)
  // The provider gets other requests too, so the message is found by its words.
  const request = provider.requests.findLast(({ text }) => text.includes('Do these') && text.includes('marked 2 places'))!.text
  // The `s` flag lets the dots run across lines, so one pattern checks the order of the files,
  // their places and the changed wording.
  expect(request).toMatch(
    /tour\.ts`, line 2 .*> const days = 3.*Asked: Make it five.*plan\.pdf`, page 1 .*> We leave on Monday.*Asked: Say Tuesday/s,
  )

  // What was sent leads back to its place, also after the file has changed.
  writeFileSync(path.join(desk, 'tour.ts'), `// The tour\n${TOUR}`)
  await up(window).locator('[data-slot=sent-asks]').getByRole('button', { name: 'tour.ts · line 2' }).click()
  await window.locator('.cm-line', { hasText: '// The tour' }).waitFor()
  const selected = window.locator('.cm-selectionBackground')
  const days = window.locator('.cm-line', { hasText: 'const days' })
  const topOf = async (place: typeof days) => (await place.boundingBox())?.y ?? 0
  // The selection is drawn apart from the text, so their heights on screen are compared, with a
  // few pixels of tolerance.
  await expect.poll(async () => Math.abs((await topOf(selected)) - (await topOf(days)))).toBeLessThan(8)
})
