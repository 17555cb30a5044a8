import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { openScene } from '../../../../../tests/browser/open-scene.ts'
import { folderHref } from '../../../../shared/screen-routes.ts'
import type { Saves } from './project-details.scenes.tsx'

const savedNames = (page: Page) => page.evaluate(() => (window as unknown as { saves: Saves }).saves.names)
const answer = (page: Page) => page.evaluate(() => (window as unknown as { saves: Saves }).saves.answer())

test('a project’s new name is saved once, even if the dialog closes meanwhile, and the old name can be typed again', async () => {
  const page = await openScene(import.meta.url, 'Details')
  const name = page.getByRole('textbox', { name: 'Name' })
  for (const typed of ['Summer', 'Spring', 'Autumn']) {
    await name.fill(typed)
    await name.press('Enter')
  }
  await page.keyboard.press('Escape')
  await name.waitFor({ state: 'detached' })
  for (let count = 0; count < 3; count++) await answer(page)
  expect(await savedNames(page)).toEqual(['Summer', 'Spring', 'Autumn'])
})

test('the field doesn’t change while a name is saved, so the person can write on', async () => {
  const page = await openScene(import.meta.url, 'Details')
  const name = page.getByRole('textbox', { name: 'Name' })
  await name.fill('Autumn')
  const shown = await name.evaluateHandle((field: HTMLInputElement) => {
    const texts: string[] = []
    const own = Object.getOwnPropertyDescriptor(field, 'value')!
    const set = (text: string) => {
      texts.push(text)
      own.set!.call(field, text)
    }
    Object.defineProperty(field, 'value', { ...own, set })
    return texts
  })
  await name.press('Enter')
  await expect.poll(() => savedNames(page)).toEqual(['Autumn'])
  await answer(page)
  await page.getByRole('button', { name: 'Change the icon' }).getByText('A', { exact: true }).waitFor()
  expect([await name.inputValue(), await shown.jsonValue()]).toEqual(['Autumn', []])
})

test('words that are still being dictated when the dialog closes are added to the instructions as they then are', async () => {
  const page = await openScene(import.meta.url, 'Details')
  await page.getByRole('button', { name: 'Dictate' }).click()
  await page.getByRole('button', { name: 'Stop dictating' }).waitFor()
  // Long enough not to count as an accidental press.
  await page.waitForTimeout(1000)
  await page.keyboard.press('Escape')
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  await expect.poll(() => page.evaluate(() => (window as unknown as { saves: Saves }).saves.instructions)).toBe('Write in verse. Be brief.')
})

test('instructions that a sync service has set aside are offered next to the current ones, once', async () => {
  const page = await openScene(import.meta.url, 'Details')
  const reopen = async () => {
    await page.keyboard.press('Escape')
    await page.getByRole('dialog').waitFor({ state: 'detached' })
    await page.getByRole('button', { name: 'Open details' }).click()
  }
  await page.evaluate(
    () => void Object.assign((window as unknown as { saves: Saves }).saves, { aside: 'Mind the tide.', instructions: '' }),
  )
  await reopen()
  await page.getByText('Mind the tide.', { exact: true }).waitFor()
  await page.getByRole('button', { name: 'Use this one' }).click()
  const instructions = page.getByRole('textbox', { name: 'Instructions' })
  await expect.poll(() => instructions.inputValue()).toBe('Mind the tide.')
  await reopen()
  await instructions.waitFor()
  await page.waitForTimeout(500)
  expect(await page.getByText('Your sync service').count()).toBe(0)
})

test('instructions that the disk refuses are still there when the details open again, and are then saved', async () => {
  const page = await openScene(import.meta.url, 'Details')
  const set = (given: Partial<Saves>) =>
    page.evaluate((each) => void Object.assign((window as unknown as { saves: Saves }).saves, each), given)
  await set({ instructions: '', isDiskRefusing: true })
  const instructions = page.getByRole('textbox', { name: 'Instructions' })
  await instructions.fill('Mind the tide.')
  await page.getByText('Couldn’t save the project. Your disk can only be read.').waitFor()
  await instructions.press('End')
  await page.keyboard.type(' And the wind.')
  await page.keyboard.press('Escape')
  await instructions.waitFor({ state: 'detached' })
  await set({ isDiskRefusing: false })
  await page.getByRole('button', { name: 'Open details' }).click()
  await expect.poll(() => instructions.inputValue()).toBe('Mind the tide. And the wind.')
  await expect
    .poll(() => page.evaluate(() => (window as unknown as { saves: Saves }).saves.instructions))
    .toBe('Mind the tide. And the wind.')
})

test('instructions that the disk refused are saved once it is back, also with closed details', async () => {
  const page = await openScene(import.meta.url, 'Details')
  await page.evaluate(() => Object.assign((window as unknown as { saves: Saves }).saves, { instructions: '', isDiskRefusing: true }))
  const instructions = page.getByRole('textbox', { name: 'Instructions' })
  await instructions.fill('Mind the tide.')
  await page.getByText('Couldn’t save the project. Your disk can only be read.').waitFor()
  await page.evaluate(() => (window as unknown as { saves: Saves }).saves.tellDisks([{ why: 'read-only' }]))
  await page.keyboard.press('Escape')
  await instructions.waitFor({ state: 'detached' })
  await page.evaluate(() => {
    const { saves } = window as unknown as { saves: Saves }
    saves.isDiskRefusing = false
    saves.tellDisks([])
  })
  await expect.poll(() => page.evaluate(() => (window as unknown as { saves: Saves }).saves.instructions)).toBe('Mind the tide.')
})

test('a folder that a sync service left at the project’s former name can be opened from its details', async () => {
  const page = await openScene(import.meta.url, 'Details')
  await page.getByText('renamed while another computer changed it').waitFor()
  await page.getByRole('button', { name: 'Early spring' }).click()
  const opened = await page.evaluate(() => (window as unknown as { saves: Saves }).saves.opened)
  expect(opened).toEqual([folderHref('/home/sam/Tesselwick/Projects/Early spring')])
})
