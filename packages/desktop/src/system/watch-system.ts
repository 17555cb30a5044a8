import type { Logger } from '@tesselwick/shared/logger.ts'
import { createPublisher } from '@tesselwick/shared/publisher.ts'
import type { Screen, System } from '../types/system.ts'

const LOOK_EVERY_MS = 4000
/** If the clock has moved this much further than the timer, the computer was asleep. */
const SLEPT_MS = 10_000

type SystemNews = { suspend: void; resume: void; screens: Screen[] }

/**
 * Notices by the clock that the computer was asleep, once it is awake again. "suspend" and "resume" are then published one after the other.
 * Only checks while somebody listens.
 */
export function watchSystem({
  screens,
  logger,
  now = Date.now,
}: {
  screens: () => Promise<Screen[]>
  logger: Logger
  now?: () => number
}): Pick<System, 'on' | 'stop'> {
  const news = createPublisher<SystemNews>((error, name) => logger.error(`A listener of the system's "${name}" failed`, error))
  let timer: NodeJS.Timeout | undefined
  let lookedAt = now()
  let screenListeners = 0
  let known: string | undefined

  async function lookAtScreens() {
    // The browser only reports the screens while a window is open.
    const found = await screens().catch(() => undefined)
    if (!found) return
    const next = JSON.stringify(found)
    if (known !== undefined && known !== next) news.publish('screens', found)
    known = next
  }

  function look() {
    const gap = now() - lookedAt
    lookedAt = now()
    if (gap > LOOK_EVERY_MS + SLEPT_MS) {
      news.publish('suspend', undefined)
      news.publish('resume', undefined)
    }
    if (screenListeners) void lookAtScreens()
  }

  return {
    on(name, listener) {
      if (!timer) {
        lookedAt = now()
        timer = setInterval(look, LOOK_EVERY_MS)
        timer.unref()
      }
      const end = news.subscribe(name, listener)
      if (name !== 'screens') return end
      if (screenListeners++ === 0) {
        known = undefined
        void lookAtScreens()
      }
      let isOver = false
      return () => {
        if (!isOver) screenListeners -= 1
        isOver = true
        end()
      }
    },
    stop() {
      clearInterval(timer)
      timer = undefined
    },
  }
}
