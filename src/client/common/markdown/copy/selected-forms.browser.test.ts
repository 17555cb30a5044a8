/*
 * Opens the Reply scene, waits for its formula and drafted message, then selects parts of the page
 * by script and compares what would be copied, as HTML and as plain text. The selections go from
 * the whole reply to single words, cells and list items, and end with a text that keeps its own
 * spaces.
 */
import { expect, test } from 'vitest'
import { openScene } from '../../../../../tests/browser/open-scene.ts'

const SITE_WITHOUT_ICON = { expectedErrors: /Failed to load resource/ }

test('what is selected is copied as it reads, without the looks of the window', async () => {
  const page = await openScene(import.meta.url, 'Reply', SITE_WITHOUT_ICON)
  await page.locator('#reply .katex').waitFor()
  await page.getByText('Hello Marta').waitFor()
  /** Selects from the beginning of one element to the end of another. */
  const copied = (from: string, to = from) =>
    page.evaluate(
      ([first, last]) => {
        const range = document.createRange()
        range.setStart(document.querySelector(first)!, 0)
        // With one selector the range runs from its first match to its last, so '#reply td' covers
        // all four body cells.
        const end = Array.from(document.querySelectorAll(last)).at(-1)!
        range.setEnd(end, end.childNodes.length)
        getSelection()!.removeAllRanges()
        getSelection()!.addRange(range)
        return (window as unknown as { copied: () => { html: string; text: string } }).copied()
      },
      [from, to] as const,
    )

  const reply = await copied('#reply')
  expect(reply.text).toBe(
    [
      'Hello Ann,\nsee the shop (https://shop.test/).',
      'A\tB\nx y^2\t1\nz\t2',
      '28. one\n5. two\n6. three',
      'Seats',
      'Hello Marta,\nbye',
      'if a:\n  b = 2 * 3',
    ].join('\n\n'),
  )
  expect(reply.html).not.toMatch(/class|style="(?!border-collapse)|data-|<(?:span|svg|button)/)
  expect(reply.html).toContain('<tr><td>x y^2</td><td align="right">1</td></tr>')
  expect(reply.html).toContain('<pre><code>if a:\n  b = 2 * 3</code></pre>')

  expect(await copied('#reply strong')).toEqual({ html: '<strong>Ann</strong>', text: 'Ann' })
  expect(await copied('#reply td')).toMatchObject({ text: 'x y^2\t1\nz\t2' })
  expect(await copied('#reply tbody tr:last-child td:last-child')).toEqual({ html: '2', text: '2' })
  expect(await copied('#reply li:last-child')).toEqual({ html: 'three', text: 'three' })
  // The list begins at 28, yet without its first item the copy must still start at 5.
  expect(await copied('#reply li:nth-child(2)', '#reply li:last-child')).toMatchObject({ text: '5. two\n6. three' })
  // HTML would collapse the indent of two spaces, so one of them has to become a no-break space.
  expect(await copied('#message')).toEqual({ html: 'for x:<br>\u00A0 go(x)', text: 'for x:\n  go(x)' })
})
