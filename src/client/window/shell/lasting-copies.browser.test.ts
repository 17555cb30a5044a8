/*
 * Checks what leaves and enters the window through copy, drag, paste and drop. The tests dispatch
 * events with their own data carriers at the `Replies` scene, then read what the window's
 * listeners left in them. Addresses that belong to this run should become file addresses, icons
 * should vanish, and pictures that have loaded should travel as data.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { openScene } from '../../../../tests/browser/open-scene.ts'

const OWN = `https://files.localhost:47100/${'f0'.repeat(32)}/at`
const ICON = `<img src="${OWN}/site-icon/a.example">`
const PICTURE = `<img src="${OWN}/computer-file/home/ann/a.png?version=5">`

/** No server has the scene’s pictures. */
const NOTHING_SERVED = { expectedErrors: /Failed to load resource/ }

/** Returns the data of a copy or drag, as other programs would get it. */
const carried = (page: Page, selector: string, type: 'copy' | 'dragstart', written = '') =>
  page.locator(selector).evaluate(
    (element, given) => {
      // Without words in `written`, the window's listener takes its content from this selection.
      getSelection()?.selectAllChildren(element)
      const data = new DataTransfer()
      // Acts like a viewer that fills in the data itself. It sits on the element, so it runs
      // before the window's listener, which then leaves the selection alone but still replaces the
      // addresses.
      const write = (event: Event) => {
        data.setData('text/html', given.written)
        event.preventDefault()
      }
      if (given.written) element.addEventListener(given.type, write, { once: true })
      const how = { bubbles: true, cancelable: true }
      element.dispatchEvent(
        given.type === 'copy'
          ? new ClipboardEvent('copy', { ...how, clipboardData: data })
          : new DragEvent('dragstart', { ...how, dataTransfer: data }),
      )
      // Listeners run during the dispatch, so the data is final here.
      return data.getData('text/html')
    },
    { type, written },
  )

test('copies and drags carry pictures by their files, and no icons', async () => {
  const page = await openScene(import.meta.url, 'Replies', NOTHING_SERVED)
  expect(await carried(page, '#link', 'copy')).toBe('Go to <a href="https://a.example">a</a> now')
  expect(await carried(page, '#picture', 'copy')).toBe('<b>Look: <img src="file:///home/ann/a.png" alt="b"></b> there')
  // The icon is dropped whole, and the picture keeps its path but loses `?version=5`.
  for (const type of ['copy', 'dragstart'] as const)
    expect(await carried(page, '#link', type, `${ICON}a${PICTURE}`)).toBe('a<img src="file:///home/ann/a.png">')
  // Where nothing can be selected, the clipboard stays as it is.
  const isLeft = page.locator('#link').evaluate((element: HTMLElement) => {
    element.style.userSelect = 'none'
    getSelection()?.selectAllChildren(element)
    return element.dispatchEvent(new ClipboardEvent('copy', { bubbles: true, cancelable: true, clipboardData: new DataTransfer() }))
  })
  // True means that no listener prevented the copy, so nothing was put in place of the clipboard's
  // content.
  expect(await isLeft).toBe(true)
})

test('pictures that are in sight go along as data, no larger than a page', async () => {
  const page = await openScene(import.meta.url, 'Replies', NOTHING_SERVED)
  // The scene's picture is requested with credentials from another origin, so the response has to
  // allow credentials and name the page's exact origin.
  await page.route('**/computer-file/**', (route) =>
    route.fulfill({
      body: '<svg xmlns="http://www.w3.org/2000/svg" width="3000" height="300"/>',
      headers: { 'access-control-allow-credentials': 'true', 'access-control-allow-origin': new URL(page.url()).origin },
      contentType: 'image/svg+xml',
    }),
  )
  await page
    .locator('#picture img')
    .first()
    .evaluate(async (image: HTMLImageElement) => {
      // The first load failed because nothing was served. A changed address makes the browser ask
      // again, and `decode` waits until the picture can be drawn.
      image.src += '&again'
      await image.decode()
    })
  // The encoded bytes are replaced before comparing, but there must be at least 100 characters of
  // them. The picture is 3000 wide and arrives with a width of 600.
  expect((await carried(page, '#picture', 'copy')).replace(/base64,[\w+/=]{100,}/, 'its data')).toBe(
    '<b>Look: <img src="data:image/png;its data" data-file="file:///home/ann/a.png" width="600" alt="b"></b> there',
  )
})

test('editors get what is pasted and dropped without addresses of an earlier run, and fields still get their words', async () => {
  const page = await openScene(import.meta.url, 'Replies', NOTHING_SERVED)
  // Pastes or drops the data into the named element, and returns the HTML that the element's own
  // listener received.
  const give = (name: string, type: 'paste' | 'drop', data: Record<string, string>) =>
    page.getByLabel(name).evaluate(
      (element: HTMLElement, given) => {
        element.focus()
        let taken = ''
        const take = (event: Event) => {
          const { clipboardData, dataTransfer } = event as ClipboardEvent & DragEvent
          taken = (clipboardData ?? dataTransfer)?.getData('text/html') ?? ''
          // An editor handles the paste itself. A field leaves it, which is the sign for the
          // window to insert the words.
          if (element.isContentEditable) event.preventDefault()
        }
        element.addEventListener(given.type, take, { once: true })
        const carrier = new DataTransfer()
        for (const [kind, text] of Object.entries(given.data)) carrier.setData(kind, text)
        const how = { bubbles: true, cancelable: true }
        element.dispatchEvent(
          given.type === 'paste'
            ? new ClipboardEvent('paste', { ...how, clipboardData: carrier })
            : new DragEvent('drop', { ...how, dataTransfer: carrier }),
        )
        return taken
      },
      { type, data },
    )
  for (const type of ['paste', 'drop'] as const)
    expect(await give('Editor', type, { 'text/html': `${ICON}<b>a</b>${PICTURE}`, 'text/plain': 'a' })).toBe(
      '<b>a</b><img src="file:///home/ann/a.png">',
    )
  // A dispatched paste inserts nothing by itself, so the words in the field come from the window's
  // listener.
  await give('Field', 'paste', { 'text/plain': `see ${OWN}/computer-file/home/ann/a.png` })
  expect(await page.getByLabel('Field').inputValue()).toBe('see file:///home/ann/a.png')
})
