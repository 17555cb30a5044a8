import { CAPTURE_KINDS, type CaptureDevices, type CaptureKind } from '../../../../shared/browser/captures.ts'

/** A device's id for each kind. */
export type DeviceIds = Partial<Record<CaptureKind, string>>
type Device = Pick<MediaDeviceInfo, 'deviceId' | 'groupId' | 'kind' | 'label'>
type Track = { kind: string; label: string; getSettings(): { deviceId?: string; groupId?: string } }

/** The browser also lists the default devices a second time, under these ids. */
const ALIASES = ['', 'default', 'communications']
export const devicesOfKind = <Listed extends Device>(devices: readonly Listed[], kind: CaptureKind): Listed[] =>
  devices.filter((device) => device.kind === `${kind}input` && !ALIASES.includes(device.deviceId))

/** The listed device that a track comes from, even if the system opened it under the alias for the default. */
function handedDevice(track: Track, listed: readonly Device[]): Device | undefined {
  const { deviceId, groupId } = track.getSettings()
  return (
    listed.find((device) => device.deviceId === deviceId) ??
    listed.find((device) => device.label !== '' && track.label.endsWith(device.label)) ??
    listed.find((device) => groupId !== undefined && device.groupId === groupId)
  )
}

/**
 * Which devices the menus show, and which ones the preview should open. They differ from the current ones if the site has devices of its
 * own.
 */
export function previewedDevices(
  tracks: readonly Track[],
  { devices, kept, wanted }: { devices: readonly Device[]; kept: CaptureDevices; wanted: DeviceIds },
): { picked: DeviceIds; wanted: DeviceIds } {
  const picked: DeviceIds = {}
  const next = { ...wanted }
  for (const kind of CAPTURE_KINDS) {
    const track = tracks.find((one) => one.kind === kind)
    if (!track) continue
    const listed = devicesOfKind(devices, kind)
    const handed = handedDevice(track, listed)?.deviceId
    const saved = listed.find(({ label }) => label !== '' && label === kept[kind])?.deviceId
    const shown = wanted[kind] ?? saved ?? handed
    if (shown === undefined) continue
    picked[kind] = shown
    if (shown !== handed) next[kind] = shown
  }
  return { picked, wanted: next }
}
