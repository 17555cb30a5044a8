/*
 * Shows one drawing text after another in a browser page through the scene's global `show`, and
 * checks the picture's size, the requests the page made and the messages for broken and empty
 * drawings.
 */
import { expect, test } from 'vitest'
import { openScene } from '../../../../../tests/browser/open-scene.ts'

type Scene = { show: (text: string) => void }

test('a read-only drawing is a complete picture, and loads nothing', async () => {
  const page = await openScene(import.meta.url, 'LookedAt', { expectedErrors: /BrokenDrawingError/ })
  const asked: string[] = []
  // Listens before the first `show`, so requests caused by the drawing itself are recorded.
  page.on('request', (request) => asked.push(request.url()))
  const show = (text: string) => page.evaluate((given) => (globalThis as unknown as Scene).show(given), text)
  const box = { id: 'a', type: 'rectangle', x: 0, y: 0, width: 300, height: 52, backgroundColor: 'url(https://elsewhere.test/a)' }
  const image = { id: 'b', type: 'image', fileId: 'far', x: 0, y: 0, width: 20, height: 20 }
  const words = { type: 'text', x: 10, y: 10, text: 'Ghent', fontSize: 20, fontFamily: 5 }
  const page2 = {
    id: 'c',
    type: 'iframe',
    x: 0,
    y: 0,
    width: 20,
    height: 20,
    customData: { generationData: { status: 'done', html: '<p>' } },
  }
  // The bare 3 is no element and must not spoil the rest.
  await show(JSON.stringify({ elements: [box, image, words, page2, 3], files: { far: { dataURL: 'https://elsewhere.test/b' } } }))
  const picture = page.getByRole('img', { name: 'plan.excalidraw', includeHidden: true })
  await picture.waitFor()
  const size = () => picture.evaluate((element: HTMLImageElement) => [element.naturalWidth, element.naturalHeight])
  // The box is 300 by 52. With 24 of padding on each side that is 348 by 100, and at scale 2 it is
  // 696 by 200.
  await expect.poll(size).toEqual([696, 200])
  expect(asked.filter((url) => url.includes('elsewhere'))).toEqual([])

  await show('{"elements": [')
  await page.getByText('This drawing is incomplete').waitFor()
  await show('{"elements": []}')
  await page.getByText('This drawing is empty.').waitFor()
})
