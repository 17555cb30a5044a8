import type { Page } from 'playwright-core'
import { expect } from 'vitest'

/** A page that isn't drawn by then may be empty. */
const IS_DRAWN = `performance.now() > 600 || performance.getEntriesByType('paint').length > 0`

/**
 * Clicks in the visible page, this far from its upper left corner, once a person can see what is there. A click before that is meant for what
 * was there until then.
 */
export async function clickInPage(window: Page, { x = 40, y = 40 } = {}): Promise<void> {
  const place = async () => {
    const { x: left, y: top } = (await window.getByRole('region', { name: 'Page' }).boundingBox())!
    return [left + x, top + y] as const
  }
  await expect.poll(async () => window.evaluate(isDrawnAt, { at: await place(), code: IS_DRAWN }), { interval: 20 }).toBe(true)
  await window.mouse.click(...(await place()))
}

/** Presses Done on the card for a page in which the person has just pressed something. A click right after that answers no card. */
export async function pressDone(window: Page): Promise<void> {
  await window.waitForTimeout(600)
  await window.getByRole('button', { name: 'Done', exact: true }).click()
}

/** Runs in the window. A page's element can ask the page. */
async function isDrawnAt({ at: [x, y], code }: { at: readonly [number, number]; code: string }): Promise<unknown> {
  const page = document.elementFromPoint(x, y) as { executeScript?: (script: { code: string }) => Promise<unknown[]> } | null
  return (await page?.executeScript?.({ code }))?.[0]
}
