import { askForDevices, type DeviceAnswer, type DeviceAsk } from '../../page/ask-for-devices.ts'
import { leaveNoDevices } from '../../page/leave-no-devices.ts'
import type { PartitionRules } from '../../partition-rules.ts'
import type { Permission, PermissionAsk } from '../../types/partitions.ts'
import type { Session } from '../pipe.ts'
import type { DeviceTurn, DeviceTurns } from './device-turns.ts'
import { originalAddress } from './local-files.ts'
import type { RuledGuest } from './ruled-guest.ts'
import { createScript, type HeldScript } from './scripts.ts'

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

type PermissionServices = { browser: Session; turns: DeviceTurns; rules: PartitionRules; guests: Iterable<RuledGuest> }

export function createPermissions({ browser, guests, rules, turns }: PermissionServices): GuestPermissions {
  /** The page that may open devices now. */
  let opening: { one: RuledGuest; key: string; turn: DeviceTurn } | undefined
  const keyOf = (frame: string, id: number) => `${frame} ${id}`

  const script = createScript(
    { source: `(channel) => (${askForDevices.toString()})(channel, (${leaveNoDevices.toString()})())`, world: 'page' },
    guests,
    () => {},
  )
  script.running.onMessage(({ guest, frame, value }) => {
    const ask = value as DeviceAsk
    const one = Array.from(guests).find((each) => each.guest === guest)
    if (!one || !Number.isInteger(ask.id)) return
    const key = keyOf(frame.id, ask.id)
    if ('isOver' in ask) {
      if (opening?.one === one && opening.key === key) opening.turn.end()
      return
    }
    void answer(one, frame, ask).then(async (said) => {
      if (said.isAllowed && !('notifications' in ask)) opening = { one, key, turn: await turns.begin(devicesOf(ask)) }
      script.running.send(guest, said, frame)
    })
  })

  async function answer(one: RuledGuest, frame: PermissionAsk['frame'], ask: Exclude<DeviceAsk, { isOver: true }>): Promise<DeviceAnswer> {
    const address = await addressOf(one, frame)
    const kinds: Permission[] = 'notifications' in ask ? ['notifications'] : devicesOf(ask)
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
      if (permission === 'media') return opening?.one === one && !opening.turn.isOver()
      // Files that the site keeps for itself, like its other data. They are none of the person's.
      if (permission === 'filesystem') return true
      const asked = ASKED[permission]
      if (!asked) return false
      const frame = { id: one.targetId, isMain: true }
      return Boolean((await rules.permissionFor({ guest: one.guest, address, kinds: [asked.kind], frame })) ?? asked.isFree)
    },
  }
}

const devicesOf = (ask: { audio: boolean; video: boolean }) => (['audio', 'video'] as const).filter((kind) => ask[kind])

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
