import type { HostedLimiter } from '../../base/workspace-config.ts'

const AT_ONCE = 12
/** Extra places for priority requests, so that someone who is dictating doesn't wait for agents. */
const MORE_FOR_PRIORITY = 2

type Waiting = { key: string; isPriority: boolean; go: () => void }

/**
 * Limits simultaneous requests. The chat with the fewest running ones goes first, then the order of requests decides. So a chat with many
 * searches doesn't hold up the others.
 */
export function createHostedLimiter({ atOnce = AT_ONCE, moreForPriority = MORE_FOR_PRIORITY } = {}): HostedLimiter {
  const held = new Map<string, number>()
  let waiting: Waiting[] = []
  const heldBy = (key: string) => held.get(key) ?? 0
  const running = () => held.values().reduce((sum, count) => sum + count, 0)
  const hasPlace = (isPriority: boolean) => running() < atOnce + (isPriority ? moreForPriority : 0)

  function take(key: string) {
    held.set(key, heldBy(key) + 1)
    let isHeld = true
    return () => {
      if (!isHeld) return
      isHeld = false
      const left = heldBy(key) - 1
      if (left) held.set(key, left)
      else held.delete(key)
      const next = nextOf(waiting.filter(({ isPriority }) => hasPlace(isPriority)))
      next?.go()
    }
  }
  const nextOf = (able: readonly Waiting[]) =>
    able.find(({ isPriority }) => isPriority) ??
    able.reduce<Waiting | undefined>((best, each) => (best && heldBy(best.key) <= heldBy(each.key) ? best : each), undefined)

  return {
    async acquire({ key, lane, signal }) {
      signal?.throwIfAborted()
      const isPriority = lane === 'priority'
      if (hasPlace(isPriority)) return take(key)
      const { promise, reject, resolve } = Promise.withResolvers<() => void>()
      const leave = () => {
        waiting = waiting.filter((each) => each !== own)
        signal?.removeEventListener('abort', giveUp)
      }
      const own: Waiting = {
        key,
        isPriority,
        go() {
          leave()
          resolve(take(key))
        },
      }
      const giveUp = () => {
        leave()
        reject(signal?.reason as Error)
      }
      waiting.push(own)
      signal?.addEventListener('abort', giveUp, { once: true })
      return promise
    },
  }
}
