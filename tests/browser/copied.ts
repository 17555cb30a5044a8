import type { Page } from 'playwright-core'

/** Returns what the keyboard shortcut for copying puts on the clipboard. */
export async function copied(page: Page): Promise<string | undefined> {
  // Press the keys only after the page has answered. Before that, it could miss them.
  const copy = await page.evaluateHandle(() => {
    const text = new Promise<string | undefined>((resolve) =>
      addEventListener('copy', ({ clipboardData }) => resolve(clipboardData?.getData('text/plain')), { once: true }),
    )
    return { text }
  })
  await page.keyboard.press('Control+c')
  return copy.evaluate(({ text }) => text)
}
