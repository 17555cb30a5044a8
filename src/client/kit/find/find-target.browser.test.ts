/*
 * Moves the focus between nested, covered and dialog surfaces, and checks which one answers the
 * find commands.
 */
import { expect, test } from 'vitest'
import { openScene } from '../../../../tests/browser/open-scene.ts'

declare const find: () => string
declare const again: () => string

test('the find command opens the search of the surface that the person is using, or used last', async () => {
  const page = await openScene(import.meta.url, 'Surfaces')
  const from = async (name: string) => {
    await page.getByLabel(name, { exact: true }).focus()
    return page.evaluate(() => find())
  }
  // It lies inside the chat, and the innermost surface wins.
  expect(await from('document')).toBe('document')
  expect(await from('chat')).toBe('chat')
  expect(await from('page')).toBe('page')
  expect(await from('Bar')).toBe('page')
  expect(await from('Dialog')).toBe('nothing')

  // While it is covered it doesn't respond, although it was used last.
  await page.getByText('Cover').click()
  // The chat had the focus after the document, so its stamp is higher.
  expect(await from('Bar')).toBe('chat')
  expect(await page.evaluate(() => again())).toBe('chat back')
  await page.getByLabel('document', { exact: true }).focus()
  // This surface has no steps, so its search opens instead.
  expect(await page.evaluate(() => again())).toBe('document')
})
