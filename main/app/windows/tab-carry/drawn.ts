import type { AppWindow } from '@tesselwick/desktop/types/windows.ts'
import { settledWithin } from '@tesselwick/shared/bounded-waits.ts'
import type { AppTab } from '../../../../src/shared/kept-tabs.ts'

/** How long a window may take to show the tabs that it received. */
const BRINGS_UP_LIMIT_MS = 3000

/** Waits until a condition is true in a window's page and has been drawn. Also ends if the page draws nothing or is gone. */
async function drawnOnce(window: Pick<AppWindow, 'run'>, condition: string): Promise<void> {
  const inPage = `new Promise((done) => {
    const until = performance.now() + ${BRINGS_UP_LIMIT_MS}
    const look = () => {
      if (${condition}) document.hidden ? done() : requestAnimationFrame(() => requestAnimationFrame(done))
      else if (performance.now() < until) requestAnimationFrame(look)
      else done()
    }
    look()
  }).then(() => null)`
  await settledWithin(window.run(inPage), BRINGS_UP_LIMIT_MS)
}

/**
 * Waits until a window's strip holds exactly these tabs. It relies on the number that the strip reports, because some tabs may not be
 * drawn.
 */
export function drawnHolding(window: Pick<AppWindow, 'run'>, tabs: readonly Pick<AppTab, 'id'>[]): Promise<void> {
  const ids = JSON.stringify(tabs.map(({ id }) => id))
  return drawnOnce(
    window,
    `(() => {
      const strip = document.querySelector('[data-app-tab-strip]')
      const drawn = strip && Array.from(strip.querySelectorAll('[data-tab-key]:not([aria-hidden=true])'))
      return strip?.dataset.tabCount === '${tabs.length}' && drawn.every(({ dataset }) => ${ids}.includes(dataset.tabKey))
    })()`,
  )
}

/** Waits until a window's strip shows this tab. A hidden window counts as done, since it draws the tab when it appears. */
export function drawnWithTab(window: Pick<AppWindow, 'run'>, { id }: Pick<AppTab, 'id'>): Promise<void> {
  return drawnOnce(window, `document.hidden || document.querySelector('[data-app-tab-strip] [data-tab-key=${JSON.stringify(id)}]')`)
}
