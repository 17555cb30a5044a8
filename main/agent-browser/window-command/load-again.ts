import { setTimeout as pause } from 'node:timers/promises'
import type { GuestSession } from '@tesselwick/desktop/types/guests.ts'
import type { BrowserTargetId } from '../../../src/shared/browser/targets.ts'
import { guests } from '../../guests/registry.ts'

const BLANK = 'about:blank'
/** How long a page may take until it is as it was. */
const BACK_WITHIN_MS = 10_000
/** How long a page may still build itself once it has loaded. */
const SETTLES_WITHIN_MS = 2000
const LOOK_AGAIN_MS = 100

/**
 * Makes the browser forget what is filled in. It would fill the page in again, but many sites don't learn of that, and would send their form without
 * it. It looks at the page once more only after a field has changed, so one is added for that.
 */
const FORGET_ENTRIES = `document.documentElement.append(document.createElement('input'))
for (const field of document.querySelectorAll('form, input, select, textarea')) field.autocomplete = 'off'
document.documentElement.lastChild.value = 'changed'`

/**
 * Loads the tab's page again, which ends all scripts in it. Leaves it and goes back, since the browser then sends no form again. What was filled in
 * is gone. Returns whether the page is as it was, or undefined if it had to stay because of what the person has entered.
 */
export async function loadAgain(tab: BrowserTargetId): Promise<boolean | undefined> {
  const guest = guests.contentsOf(tab)
  if (!guest || (await guest.holdsEntries())) return undefined
  const session = await guest.openSession()
  try {
    const before = await contentIn(session)
    const { currentIndex, entries } = (await session.send('Page.getNavigationHistory')) as {
      currentIndex: number
      entries: { id: number }[]
    }
    await session.send('Runtime.evaluate', { expression: FORGET_ENTRIES })
    await session.send('Page.navigate', { url: BLANK })
    let isOnItsWay = false
    let loadedAt = Date.now()
    for (const latest = Date.now() + BACK_WITHIN_MS; Date.now() < latest; await pause(LOOK_AGAIN_MS))
      try {
        if (!isOnItsWay) await session.send('Page.navigateToHistoryEntry', { entryId: entries[currentIndex].id })
        isOnItsWay = true
        if ((await contentIn(session)) === before) return true
        if (guest.state().isLoading) loadedAt = Date.now()
        else if (Date.now() - loadedAt > SETTLES_WITHIN_MS) return false
      } catch {
        // While one page takes another's place, the browser answers neither.
      }
    return false
  } finally {
    session.end()
  }
}

type FrameTree = { frame: { id: string }; childFrames?: FrameTree[] }
type Value = { value?: unknown }
type Node = { ignored: boolean; name?: Value; properties?: { name: string; value: Value }[]; role?: Value; value?: Value }

const framesIn = ({ childFrames = [], frame }: FrameTree): string[] => [frame.id, ...childFrames.flatMap(framesIn)]

/**
 * All that the page shows. Some of it may change by itself, such as the time, but what was chosen with buttons may also be mere text, such as the
 * number of tickets.
 */
async function contentIn(session: GuestSession): Promise<string> {
  const { frameTree } = (await session.send('Page.getFrameTree')) as { frameTree: FrameTree }
  const read = async (frameId: string) => {
    const { nodes } = (await session.send('Accessibility.getFullAXTree', { frameId })) as { nodes: Node[] }
    return nodes.flatMap(({ ignored, name, properties = [], role, value }) => {
      const checked = properties.find((one) => one.name === 'checked')
      return ignored ? [] : [[role?.value, name?.value, value?.value, checked?.value.value]]
    })
  }
  return JSON.stringify(await Promise.all(framesIn(frameTree).map(read)))
}
