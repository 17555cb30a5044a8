/*
 * Checks that the file browser follows a picture itself and not its name when other programs
 * rename files under it. pickLime lays out four pictures of one colour each and selects the lime
 * one, and closeGap then shifts the names so that the old name belongs to another picture. The
 * colours on disk or on screen tell which picture an action really met.
 */
import { mkdirSync, readdirSync, readFileSync, renameSync } from 'node:fs'
import path from 'node:path'
import type { Page } from 'playwright-core'
import sharp from 'sharp'
import { expect, test } from 'vitest'
import { sharedApp } from './app/shared-app.ts'

/**
 * The keys are the three bytes of a pixel, joined by commas. The order counts too: pickLime paints
 * the numbers 1, 3, 4 and 5 in it, so they become red, lime, blue and white.
 */
const COLOURS: Record<string, string> = { '255,0,0': 'red', '0,255,0': 'lime', '0,0,255': 'blue', '255,255,255': 'white' }
const row = (window: Page, name: string) => window.locator(`[data-app-tab-active] [data-file-system-item$="${name}"]`)
const paint = (background: string, at: string) => sharp({ create: { width: 40, height: 30, channels: 3, background } }).toFile(at)
/**
 * Shrinks the picture to one pixel, so a lime one gives “0,255,0”. A colour that isn’t in the
 * table gives undefined.
 */
const colourOf = async (picture: Buffer) => COLOURS[(await sharp(picture).removeAlpha().resize(1, 1).raw().toBuffer()).join()]

/** Opens a folder with the pictures 1, 3, 4 and 5, and picks number 3, which is lime. `closeGap` gives them the numbers 1 to 4. */
async function pickLime(folder: string) {
  const { app, window } = await sharedApp()
  const at = path.join(app.home, 'Documents', folder)
  const nameOf = (number: number) => path.join(at, `IMG_${number}.png`)
  mkdirSync(at, { recursive: true })
  for (const [index, colour] of Object.values(COLOURS).entries()) await paint(colour, nameOf(index ? index + 2 : 1))
  await window.getByRole('button', { name: 'Files', exact: true }).click()
  await row(window, 'Documents/').dblclick()
  await row(window, `${folder}/`).dblclick()
  await row(window, 'IMG_3.png').click()
  return {
    nameOf,
    window,
    closeGap: async () => {
      // Goes upwards so that each new name is free: 3 becomes 2, then 4 becomes 3. Downwards, 5
      // would replace 4 and the blue picture would be lost.
      for (const number of [3, 4, 5]) renameSync(nameOf(number), nameOf(number - 1))
      await row(window, 'IMG_2.png').waitFor({ state: 'attached' })
    },
    held: async () => Promise.all(readdirSync(at).map((name) => colourOf(readFileSync(path.join(at, name))))),
    colourAt: (name: string) => colourOf(readFileSync(path.join(at, name))),
    names: () => readdirSync(at),
  }
}

test('what was picked is deleted, though pictures were numbered through meanwhile', async () => {
  const { closeGap, held, window } = await pickLime('Picked')
  await row(window, 'IMG_5.png').click({ modifiers: ['ControlOrMeta'] })
  await closeGap()
  await window.keyboard.press('Delete')
  // By now lime has number 2, blue 3 and white 4. Deleting by the old names 3 and 5 would have
  // removed blue and kept lime.
  await expect.poll(held).toEqual(['red', 'blue'])
})

test('a name goes to the picture for which it is typed, though pictures are numbered through meanwhile', async () => {
  const { closeGap, colourAt, names, window } = await pickLime('Named')
  await window.keyboard.press('F2')
  await window.keyboard.type('Mum and ')
  await closeGap()
  await window.keyboard.type('the dog')
  await window.keyboard.press('Enter')
  await expect.poll(names).toContain('Mum and the dog.png')
  expect(await colourAt('Mum and the dog.png')).toBe('lime')
})

test('Quick Look stays at its picture when that gets another name or other content, and Delete then removes that picture', async () => {
  const { closeGap, held, nameOf, window } = await pickLime('Looked')
  const look = window.getByRole('dialog')
  await window.keyboard.press('Space')
  const seen = async () => colourOf(await look.locator('img').last().screenshot())
  await expect.poll(seen).toBe('lime')
  await closeGap()
  await look.getByText('IMG_2.png').waitFor()
  await expect.poll(seen).toBe('lime')
  await paint('red', nameOf(2))
  await expect.poll(seen).toBe('red')
  await window.keyboard.press('Escape')
  await look.waitFor({ state: 'detached' })
  await window.keyboard.press('Delete')
  // Numbers 1 and 2 were both red before, so a single red one left shows that the picture looked
  // at is gone.
  await expect.poll(held).toEqual(['red', 'blue', 'white'])
})
