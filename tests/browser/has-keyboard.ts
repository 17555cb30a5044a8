import type { Locator } from 'playwright-core'
import { expect } from 'vitest'

/** Waits until the next key goes to a menu, list or dialog. These appear a moment before they get the focus. */
export const hasKeyboard = (panel: Locator) =>
  expect.poll(() => panel.evaluate((element) => element.contains(document.activeElement))).toBe(true)
