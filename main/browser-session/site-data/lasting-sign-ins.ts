import type { Partition } from '@tesselwick/desktop/types/partitions.ts'
import type { Logger } from '@tesselwick/shared/logger.ts'
import type { BoundGuest } from '../../guests/guest-binders.ts'

/** By then, most sites have set all their cookies after a page has loaded or the person has pressed something. */
const LOOK_AFTER_MS = 3000
/** Some sites never stop replacing theirs. */
const MOST_LOOKS = 3

type LastingSignInsServices = { session: () => Pick<Partition, 'cookies'>; logger: Logger }

/** Keeps people signed in to their sites when the app starts again, although many sites don't say how long a sign-in lasts. */
export function createLastingSignIns({ logger, session }: LastingSignInsServices) {
  let timer: NodeJS.Timeout | undefined
  let looks = 0
  async function look() {
    timer = undefined
    looks++
    try {
      if ((await session().cookies.keepAll()) && looks < MOST_LOOKS) lookSoon()
    } catch (error) {
      logger.info('sign-ins could not be kept now', error) // The last window has closed.
    }
  }
  const lookSoon = () => void (timer ??= setTimeout(() => void look(), LOOK_AFTER_MS).unref())
  const begin = () => {
    looks = 0
    lookSoon()
  }
  return {
    watchGuest({ guest }: Pick<BoundGuest, 'guest'>): void {
      guest.on('finished', begin)
      guest.on('input', ({ isPress, kind }) => {
        if (kind === 'press' || isPress) begin()
      })
    },
  }
}
