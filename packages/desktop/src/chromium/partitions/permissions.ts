import { askForDevices, type DeviceAnswer, type DeviceAsk } from '../../page/ask-for-devices.ts'
import type { PartitionRules } from '../../partition-rules.ts'
import type { Permission, PermissionAsk } from '../../types/partitions.ts'
import type { Session } from '../pipe.ts'
import { originalAddress } from './local-files.ts'
import type { RuledGuest } from './ruled-guest.ts'
import { createScript, type HeldScript } from './scripts.ts'

/** A page that was given access to a device has opened it by then, or is gone. */
const OPENED_WITHIN_MS = 10_000
/** The browser's names for permissions, and ours. Pages may go full screen and lock the pointer unless the rules forbid it. */
const ASKED: Record<string, { kind: Permission; isFree?: boolean } | undefined> = {
  geolocation: { kind: 'geolocation' },
  fullscreen: { kind: 'fullscreen', isFree: true },
  pointerLock: { kind: 'pointerLock', isFree: true },
}

export type GuestPermissions = {
  /** Runs in the page before the browser asks for a permission itself. */
  script: HeldScript
  /** Answers a permission request that the guest's element reports. */
  permits(one: RuledGuest, ask: { permission: string; address: string }): Promise<boolean>
}

export function createPermissions(browser: Session, rules: PartitionRules, guests: Iterable<RuledGuest>): GuestPermissions {
  /** The devices that a page may open now, and for which the browser hasn't sent its own question yet. */
  const open = new Map<RuledGuest, Map<string, NodeJS.Timeout>>()
  const keyOf = (frame: string, id: number) => `${frame} ${id}`
  function close(one: RuledGuest, key: string) {
    const yeses = open.get(one)
    clearTimeout(yeses?.get(key))
    yeses?.delete(key)
    if (!yeses?.size) open.delete(one)
  }

  const script = createScript({ source: askForDevices.toString(), world: 'page' }, guests, () => {})
  script.running.onMessage(({ guest, frame, value }) => {
    const ask = value as DeviceAsk
    const one = Array.from(guests).find((each) => each.guest === guest)
    if (!one || !Number.isInteger(ask.id)) return
    const key = keyOf(frame.id, ask.id)
    if ('isOver' in ask) return close(one, key)
    void answer(one, frame, ask).then((said) => {
      if (said.isAllowed && !('notifications' in ask)) {
        const yeses = open.get(one) ?? new Map<string, NodeJS.Timeout>()
        open.set(one, yeses.set(key, setTimeout(close, OPENED_WITHIN_MS, one, key).unref()))
      }
      script.running.send(guest, said, frame)
    })
  })

  async function answer(one: RuledGuest, frame: PermissionAsk['frame'], ask: Exclude<DeviceAsk, { isOver: true }>): Promise<DeviceAnswer> {
    const address = await addressOf(one, frame)
    const kinds: Permission[] =
      'notifications' in ask ? ['notifications'] : [...(ask.audio ? ['audio' as const] : []), ...(ask.video ? ['video' as const] : [])]
    if (!address || !kinds.length) return { id: ask.id, isAllowed: false }
    const said = await rules.permissionFor({ guest: one.guest, address, kinds, frame })
    const isAllowed = said !== undefined && said !== false
    if (isAllowed && 'notifications' in ask) {
      const { origin } = new URL(address)
      await browser.send('Browser.setPermission', { permission: { name: 'notifications' }, setting: 'granted', origin }).catch(() => {})
    }
    return { id: ask.id, isAllowed, ...(typeof said === 'object' && said.devices) }
  }

  return {
    script,
    async permits(one, { permission, address }) {
      if (permission === 'media') return open.has(one)
      // Files that the site keeps for itself, like its other data. They are none of the person's.
      if (permission === 'filesystem') return true
      const asked = ASKED[permission]
      if (!asked) return false
      const frame = { id: one.targetId, isMain: true }
      return Boolean((await rules.permissionFor({ guest: one.guest, address, kinds: [asked.kind], frame })) ?? asked.isFree)
    },
  }
}

/** Gets the address from the browser, since the page could lie about it. */
async function addressOf(one: RuledGuest, { id, isMain }: PermissionAsk['frame']): Promise<string | undefined> {
  if (isMain) return one.guest.state().address
  for (const { session, kind } of one.parts.values()) {
    if (kind !== 'page' && kind !== 'iframe') continue
    const tree = await session.send('Page.getFrameTree').catch(() => undefined) // The page has closed.
    const waiting = tree ? [{ at: tree.frameTree, around: '' }] : []
    for (let next = waiting.pop(); next; next = waiting.pop()) {
      const { frame, childFrames = [] } = next.at
      // An empty page has the origin of the page that created it.
      const address = frame.url.startsWith('about:') ? next.around : frame.url
      if (frame.id === id) return originalAddress(address)
      waiting.push(...childFrames.map((at) => ({ at, around: address })))
    }
  }
  return undefined
}
