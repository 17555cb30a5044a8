import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { openScene } from '../../../../../tests/browser/open-scene.ts'
import type { MarkdownEditorScene } from './markdown-editor.scenes.tsx'

type InPage = typeof globalThis & { scene: MarkdownEditorScene }

async function write(text: string) {
  const page = await openScene(import.meta.url, 'Written', {
    file: './markdown-editor.scenes.tsx',
    // The sites of the links have no icons here.
    expectedErrors: /Failed to load resource/,
  })
  await page.evaluate((start) => void Object.assign((globalThis as InPage).scene.disk, { text: start }), text)
  await page.getByRole('button', { name: 'Open' }).click()
  await page.locator('.ProseMirror').waitFor()
  return { page, onDisk: () => page.evaluate(() => (globalThis as InPage).scene.disk.text) }
}
const lines = (page: Page, within = 'p') => page.locator(`.ProseMirror ${within}`).allInnerTexts()
const typeLines = async (page: Page, words: readonly string[]) => {
  for (const [index, line] of words.entries()) {
    if (index) await page.keyboard.press('Enter')
    await page.keyboard.type(line)
  }
}

const PLAIN = [
  'August (*1834) and Emma (*1839) came.',
  '12. March 1901',
  '1893. The flood',
  'Apples 3 €*, pears 4 €* (*organic)',
  '2*3*4 and 5 * 3 * 2',
  '__ + 3 = __ and __',
  '___ apples',
  '_MG_1234.jpg, *.jpg,*.png',
  '$$ cheap',
  '|2x2| ',
  'it`s John`s',
  '------ cut here',
]

test('dates, prices, blanks and names of files stay as they were typed', async () => {
  const { page } = await write('Start\n\n- one\n\nMiddle\n\n1. one\n')
  await page.getByText('Start').click()
  await page.keyboard.press('End')
  await typeLines(page, ['', ...PLAIN])
  expect((await lines(page, '> p')).slice(1, -1)).toEqual(PLAIN)
  const signs = ['* 1834 in Ulm', '# 3', '> 5 km']
  for (const [index, [list, items]] of Object.entries({ ul: ['4. May 1862 wedding', '1893. The flood', ...signs], ol: signs }).entries()) {
    await page.getByText('one', { exact: true }).nth(index).click()
    await page.keyboard.press('End')
    await typeLines(page, ['', ...items])
    expect(await lines(page, `> ${list} p`)).toEqual(['one', ...items])
  }
  expect(await page.locator('.ProseMirror').locator('em, strong, code, hr, table, blockquote, h1, li li').count()).toBe(0)
})

test('undo, or Backspace, takes back what typing has formatted, and leaves every letter', async () => {
  const { onDisk, page } = await write('Start\n')
  await page.getByText('Start').click()
  await page.keyboard.press('End')
  for (const key of ['Control+z', 'Backspace'])
    for (const [typed, made] of [
      ['1. ', 'ol'],
      ['- ', 'ul'],
      ['> ', 'blockquote'],
      ['# ', 'h1'],
      ['We *go*', 'em'],
      ['We **go**', 'strong'],
      ['We _go_ ', 'em'],
      ['We ~~go~~', 'del'],
      ['See www.example.org ', 'a'],
      ['(to greta@example.org)', 'a'],
      ['We `go`', 'code'],
    ]) {
      await page.keyboard.press('Enter')
      await page.keyboard.type(typed)
      expect([typed, await page.locator(`.ProseMirror ${made}`).count()]).toEqual([typed, 1])
      await page.keyboard.press(key)
      expect([key, await page.locator(`.ProseMirror ${made}`).count(), (await lines(page)).at(-1)]).toEqual([key, 0, typed])
      await page.keyboard.type('x')
      expect((await lines(page)).at(-1)).toBe(`${typed}x`)
    }
  await expect.poll(onDisk).toMatch(/`go`x\n$/)
})

test('a list begins with 1, goes on with its next number, and shows the numbers of its file wherever the caret is', async () => {
  const { onDisk, page } = await write('Start\n\nA\n\nB\n\n3. three\n4. four\n')
  // Otherwise the browser would count from 1.
  expect(await page.locator('.ProseMirror > ol').evaluate((list) => getComputedStyle(list).contentVisibility)).toBe('visible')
  await page.getByText('Start').click()
  await page.keyboard.press('End')
  await typeLines(page, ['', '1. one', 'two', '', '3. three'])
  await expect.poll(onDisk).toContain('Start\n\n1. one\n2. two\n3. three\n')
})

test.each([
  ['dates', 'Start\n', ['', '1. Mai Feier', '3. Mai Ausflug', '7. Mai Ende'], 'Start\n\n1. Mai Feier\n3. Mai Ausflug\n7. Mai Ende\n'],
  ['the first of each month', 'Start\n', ['', '1. Januar', '1. Februar', '1. März'], 'Start\n\n1. Januar\n1. Februar\n1. März\n'],
  ['1 again, which all items may have in the file', '1. one\n1. Start\n', ['', '1. x'], '1. one\n1. Start\n1. 1\\. x\n'],
  ['a date below counted items', '1. one\n2. Start\n', ['', '24. May'], '1. one\n2. Start\n24. May\n'],
  ['a date between counted items', '1. one\n2. Start\n3. three\n', ['', '24. May'], '1. one\n2. Start\n24. May\n4. three\n'],
  ['counted items', 'Start\n', ['', '1. one', '2. two', 'three'], 'Start\n\n1. one\n2. two\n3. three\n'],
])('a typed number takes the place of the one that the editor has put there: %s', async (_, before, typed, text) => {
  const { onDisk, page } = await write(before)
  await page.getByText('Start').click()
  await page.keyboard.press('End')
  await typeLines(page, typed)
  await expect.poll(onDisk).toBe(text)
})

test('a typed address becomes a link when something follows it, and is written as it is', async () => {
  const { onDisk, page } = await write('Start\n')
  await page.getByText('Start').click()
  await page.keyboard.press('End')
  const typed = [
    'Write to greta.m_k@example.org, or see www.example.org/a_b_c.',
    '„https://example.org/x_(y)?a=1&b=2“ or (https://example.org)!',
    '[name](https://example.org/name) and `see www.example.org now` and plan.md',
    '请看https://example.org/wiki/日本語。然后',
    'https://example.org:8080/a_b',
  ]
  await typeLines(page, ['', ...typed, ''])
  expect(await page.locator('.ProseMirror a').evaluateAll((links) => links.map((link) => link.getAttribute('href')))).toEqual([
    'mailto:greta.m_k@example.org',
    'http://www.example.org/a_b_c',
    'https://example.org/x_(y)?a=1&b=2',
    'https://example.org',
    'https://example.org/name',
    'https://example.org/wiki/日本語',
    'https://example.org:8080/a_b',
  ])
  await expect.poll(onDisk).toBe(`Start\n\n${typed.join('\n\n')}\n`)
})
