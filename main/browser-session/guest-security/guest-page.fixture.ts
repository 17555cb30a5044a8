import { createTestHome, heard, serveSite, startTestDesktop, type TestHome } from '@tesselwick/desktop/testing/start-test-desktop.ts'
import type { Partition } from '@tesselwick/desktop/types/partitions.ts'
import { silentLogger } from '@tesselwick/shared/logger.ts'
import { onTestFinished } from 'vitest'
import { bindGuest } from '../../guests/bind-guest.ts'
import { createEntry } from '../../guests/guest-entry.ts'

/**
 * Shows a page from a site in a window, until the test ends. `prepare` sets what pages may do. `browserIn` gives a browser of its own, by its
 * path. `show` shows a window that the page opens, by its request.
 */
export async function openGuestPage(
  targetId: string,
  html: string,
  prepare: (pages: Partition, home: TestHome) => unknown,
  browserIn?: (home: TestHome) => Promise<string>,
) {
  const home = await createTestHome()
  const desktop = await startTestDesktop(home, browserIn && { browserPath: await browserIn(home) })
  const site = await serveSite((_request, response) => response.setHeader('content-type', 'text/html; charset=utf-8').end(html))
  onTestFinished(async () => {
    await desktop.stop()
    site.stop()
    await home.remove()
  })
  const window = await desktop.windows.open({ bootValues: {} })
  await heard(window, 'ready')
  prepare(desktop.capabilities.partitions!.open('pages'), home)
  const show = async (targetId: string, opened?: string) => {
    const make = `(() => {
      const { element } = createGuestElement(${JSON.stringify({ id: targetId, partition: 'pages', opened })})
      element.style = 'display:block;width:300px;height:200px'
      slot.append(element)
    })()`
    const [guest] = await Promise.all([desktop.capabilities.guests!.claim(window, targetId), window.run(make)])
    const entry = createEntry(targetId)
    entry.shown = true
    bindGuest(entry, guest, silentLogger)
    return { entry, guest }
  }
  const { entry, guest } = await show(targetId)
  const origin = `http://localhost:${site.port}`
  await guest.load(`${origin}/`)
  return { entry, guest, origin, show, window }
}
