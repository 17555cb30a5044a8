import type { Page } from 'playwright-core'

/** What the keys for copying bring to the clipboard. */
export async function copied(page: Page): Promise<string | undefined> {
  // The keys are pressed once the page has answered: before, it could miss them.
  const copy = await page.evaluateHandle(() => {
    const text = new Promise<string | undefined>((resolve) =>
      addEventListener('copy', ({ clipboardData }) => resolve(clipboardData?.getData('text/plain')), { once: true }),
    )
    return { text }
  })
  await page.keyboard.press('Control+c')
  return copy.evaluate(({ text }) => text)
}
