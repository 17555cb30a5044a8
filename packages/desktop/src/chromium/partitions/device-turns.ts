import type { Session } from '../pipe.ts'
import type { DeviceKind } from '../../types/partitions.ts'

const DEVICES = { audio: 'microphone', video: 'camera' } as const
const KINDS = Object.keys(DEVICES) as DeviceKind[]
/** A page that was given access to a device has opened it by then, or is gone. */
const OPENED_WITHIN_MS = 10_000

export type DeviceTurn = { isOver(): boolean; end(): void }
export type DeviceTurns = {
  /** Resolves once the caller's page may open these devices, and no other page may open any. */
  begin(kinds: readonly DeviceKind[]): Promise<DeviceTurn>
  /** Ends what every page of these origins captures, as `Partition.endCaptures` does. */
  end(origins: readonly string[], kinds: () => readonly DeviceKind[]): Promise<void>
}

/**
 * The browser asks the app about "media" without saying which device a page opens. But it refuses its guests whatever the app itself may not
 * use. So pages open devices one after the other, and meanwhile the app gives up the device that wasn't asked for.
 */
export function createDeviceTurns(browser: Session, appOrigin: string): DeviceTurns {
  let last: Promise<void> = Promise.resolve()
  const set = async (origin: string, kinds: readonly DeviceKind[], setting: 'denied' | 'granted' | 'prompt') => {
    for (const kind of kinds)
      await browser.send('Browser.setPermission', { permission: { name: DEVICES[kind] }, setting, origin }).catch(() => {}) // The browser has ended, or knows no such origin.
  }
  async function takeTurn(): Promise<() => void> {
    const { promise, resolve } = Promise.withResolvers<void>()
    const before = last
    last = promise
    await before
    return resolve
  }
  return {
    async begin(kinds) {
      const next = await takeTurn()
      const others = KINDS.filter((kind) => !kinds.includes(kind))
      await set(appOrigin, others, 'denied')
      let isOver = false
      const end = () => {
        if (isOver) return
        isOver = true
        clearTimeout(latest)
        void set(appOrigin, others, 'granted').finally(next)
      }
      const latest = setTimeout(end, OPENED_WITHIN_MS).unref()
      return { isOver: () => isOver, end }
    },
    async end(origins, kinds) {
      const next = await takeTurn()
      try {
        const ended = kinds()
        for (const origin of origins) {
          await set(origin, ended, 'denied')
          await set(origin, ended, 'prompt')
        }
      } finally {
        next()
      }
    },
  }
}
