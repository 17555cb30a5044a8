/*
 * Opens the scene with every note in a real page and checks the undo buttons by keyboard and the
 * words that the notes show. The expected texts and counts follow from the scene's scripted undo
 * results and its messages, so the two must change together.
 */
import { expect, test } from 'vitest'
import { sharedScene } from '../../../../../../tests/browser/open-scene.ts'

test('each card can be undone by keyboard, and says how much was undone', async () => {
  const page = await sharedScene(import.meta.url, 'EveryNote', { size: { width: 900, height: 1400 } })
  const undo = async (slot: string) => {
    const button = page.locator(`[data-slot=${slot}]`).getByRole('button', { name: 'Undo' })
    await button.focus()
    await page.keyboard.press('Enter')
  }
  await undo('project-changes')
  await page.getByText('Put back as it was').waitFor()
  // The button is replaced after the undo, and the focus must land on what took its place.
  expect(await page.evaluate(() => document.activeElement?.textContent)).toBe('Undone')
  await undo('memory-changes')
  await page.getByText('Put back, except for what has changed since').waitFor()
  await undo('chat-changes')
  await page.getByText('There was nothing left to undo.').waitFor()
  // Only the project and memory cards count as undone. The chat card undid 0 changes, so it keeps
  // its button, as the next check shows.
  expect(await page.getByText('Undone').count()).toBe(2)
  expect(await page.locator('[data-slot=chat-changes]').getByRole('button', { name: 'Undo' }).count()).toBe(1)
})

test('the notes in a chat say what happened around its turns', async () => {
  const page = await sharedScene(import.meta.url, 'EveryNote', { size: { width: 900, height: 1400 } })
  const skills = page.locator('[data-slot=skill-changes]')
  // The scene adds seven skills, of which five show at first and 2 wait behind the button.
  await expect.poll(() => skills.getByRole('listitem').count()).toBe(5)
  await skills.getByRole('button', { name: 'Show 2 more' }).click()
  await expect.poll(() => skills.getByRole('listitem').count()).toBe(7)
  const said = [
    'Moved to Trips by train',
    'Moved to a project',
    'Updated the Choir project.',
    'Added the Calendar app.',
    'Removed Old offers',
  ]
  for (const words of said) await page.getByText(words, { exact: true }).first().waitFor()
  const instructions = page.getByRole('region', { name: 'Changed 2 instructions' })
  expect(await instructions.innerText()).toContain('This chat moved here')
  expect(await page.locator('[data-slot=project-move]').allInnerTexts()).toEqual(['Moved out of Trips by train'])
})
