import { CAPTURE_KINDS, type CaptureDevices, type CaptureKind } from '../../../../../shared/browser/captures.ts'

/** By kind, the id of a device. */
export type DeviceIds = Partial<Record<CaptureKind, string>>
type Device = Pick<MediaDeviceInfo, 'deviceId' | 'groupId' | 'kind' | 'label'>
type Track = { kind: string; label: string; getSettings(): { deviceId?: string; groupId?: string } }

/** The browser lists what is the default a second time, under a name of its own. */
const ALIASES = ['', 'default', 'communications']
export const devicesOfKind = <Listed extends Device>(devices: readonly Listed[], kind: CaptureKind): Listed[] =>
  devices.filter((device) => device.kind === `${kind}input` && !ALIASES.includes(device.deviceId))

/** The device behind a track, also where the system handed it under the name of the default. */
function handedDevice(track: Track, listed: readonly Device[]): Device | undefined {
  const { deviceId, groupId } = track.getSettings()
  return (
    listed.find((device) => device.deviceId === deviceId) ??
    listed.find((device) => device.label !== '' && track.label.endsWith(device.label)) ??
    listed.find((device) => groupId !== undefined && device.groupId === groupId)
  )
}

/** Which devices the menus show, and which ones the preview is to be opened on: others than now where a site has one of its own. */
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
