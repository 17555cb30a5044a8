import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { openScene } from '../../../../../../../tests/browser/open-scene.ts'
import type { MarkdownEditorScene } from '../../markdown-editor.scenes.tsx'

type InPage = typeof globalThis & { scene: MarkdownEditorScene }

async function write(text: string) {
  const page = await openScene(import.meta.url, 'Written', { file: '../../markdown-editor.scenes.tsx' })
  await page.evaluate((start) => void Object.assign((globalThis as InPage).scene.disk, { text: start }), text)
  await page.getByRole('button', { name: 'Open' }).click()
  await page.locator('.ProseMirror').waitFor()
  return { page, onDisk: () => page.evaluate(() => (globalThis as InPage).scene.disk.text) }
}

/** Points at a cell, then goes to the mark at the table's edge as slowly as a hand does, and presses it. */
async function openMenu(page: Page, words: string, edge: 'Row' | 'Column') {
  const cell = (await page.locator('td, th').filter({ hasText: words }).boundingBox())!
  await page.mouse.move(cell.x + 6, cell.y + 6)
  await page.mouse.move(cell.x + 5, cell.y + 6)
  const mark = page.getByRole('button', { name: edge, exact: true })
  // It stays where it was until the menu before has faded out.
  const [side, level] = edge === 'Row' ? (['y', cell.y] as const) : (['x', cell.x] as const)
  await expect.poll(async () => Math.round((await mark.boundingBox())?.[side] ?? 0)).toBe(Math.round(level))
  const { height, width, x, y } = (await mark.boundingBox())!
  const [toX, toY] = [x + width / 2, y + height / 2]
  // The pointer goes through the column to its mark, and straight to the side to that of the row.
  if (edge === 'Row') await page.mouse.move(toX, cell.y + 6, { steps: 20 })
  else await page.mouse.move(cell.x + 5, toY, { steps: 40 })
  await page.mouse.move(toX, toY, { steps: 2 })
  await page.mouse.down()
  await page.mouse.up()
  return (item: string) => page.getByRole('menuitem', { name: item }).click()
}

test('what is typed after adding or moving a row or a column goes into its cell', async () => {
  const { onDisk, page } = await write('| Town | Nights |\n| - | - |\n| Ghent | 2 |\n| Bruges | 3 |\n')
  const choose = async (words: string, edge: 'Row' | 'Column', item: string) => (await openMenu(page, words, edge))(item)
  await choose('Ghent', 'Row', 'Add a row below')
  await page.keyboard.type('Lier')
  await choose('Lier', 'Row', 'Add a row above')
  await page.keyboard.type('Mol')
  await choose('Town', 'Column', 'Add a column after')
  await page.keyboard.type('Who')
  await choose('Ghent', 'Row', 'Move down')
  await page.keyboard.type('!')
  await choose('Mol', 'Row', 'Delete the row')
  await choose('Nights', 'Column', 'Add a column before')
  await page.keyboard.type('When')
  await choose('Nights', 'Column', 'Move left')
  await page.keyboard.type('?')
  await expect
    .poll(onDisk)
    .toBe('| Town | Who | Nights? | When |\n| - | - | - | - |\n| Ghent! | | 2 | |\n| Lier | | | |\n| Bruges | | 3 | |\n')
})

test('a menu that is opened while the one before fades out stays open', async () => {
  const { onDisk, page } = await write('| Town | Nights |\n| - | :-: |\n| Ghent | 2 |\n')
  const choose = await openMenu(page, 'Nights', 'Column')
  const row = (await page.getByRole('button', { name: 'Row', exact: true }).boundingBox())!
  await choose('Centred')
  await page.mouse.click(row.x + row.width / 2, row.y + row.height / 2)
  // Longer than a menu fades.
  await page.waitForTimeout(500)
  await page.getByRole('menuitem', { name: 'Add a row below' }).click()
  await page.keyboard.type('!')
  await expect.poll(onDisk).toBe('| Town | Nights |\n| - | :-: |\n| | ! |\n| Ghent | 2 |\n')
})
