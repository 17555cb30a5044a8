/*
 * Condenses what is known about the computer's graphics into a summary, then turns that into one
 * line of text. The text is built from the summary alone, so both agree on which device is active
 * and whether drawing is accelerated.
 */
import type { Graphics, GraphicsDevice } from '@tesselwick/desktop/types/health.ts'

/** The features that determine whether windows feel fast. */
const DECIDING_FEATURES = ['gpu_compositing', 'rasterization', 'webgl'] as const
/**
 * Compared as a prefix, so enabled_force counts too, while disabled_software or a missing feature
 * doesn't.
 */
const ACCELERATED = 'enabled'

/** The makers of nearly all graphics cards, by PCI vendor id. */
const VENDORS: Readonly<Record<number, string>> = {
  0x1002: 'AMD',
  0x106b: 'Apple',
  0x10de: 'NVIDIA',
  0x13b5: 'ARM',
  0x1414: 'Microsoft',
  0x14e4: 'Broadcom',
  0x15ad: 'VMware',
  0x1ae0: 'Google (software)',
  0x1af4: 'Red Hat (virtual)',
  0x5143: 'Qualcomm',
  0x8086: 'Intel',
}

type GpuStatus = {
  accelerated: boolean
  devices: { active: boolean; deviceId: string | null; vendor: string }[]
  features: Readonly<Record<string, string>>
  renderer: string | null
}

/**
 * Takes the first device as the active one. A device id of 0 and an empty renderer become null,
 * which leaves them out of the text.
 */
export function summarizeGpuStatus({ devices, features, renderer }: Graphics): GpuStatus {
  return {
    accelerated: DECIDING_FEATURES.every((feature) => features[feature]?.startsWith(ACCELERATED)),
    devices: devices.map((device, index) => ({
      active: index === 0,
      deviceId: device.deviceId ? `0x${device.deviceId.toString(16)}` : null,
      vendor: describeVendor(device),
    })),
    features,
    renderer: renderer || null,
  }
}

/** For example `accelerated Intel 0x9a49 renderer="Mesa Intel(R) Xe Graphics" gpu_compositing=enabled …`. */
export function describeGpuStatus({ accelerated, devices, features, renderer }: GpuStatus): string {
  const active = devices.find((device) => device.active)
  return [
    accelerated ? 'accelerated' : 'software only',
    active ? describeDevice(active) : 'no active device',
    ...(renderer ? [`renderer="${renderer}"`] : []),
    ...DECIDING_FEATURES.map((feature) => `${feature}=${features[feature] ?? 'unknown'}`),
  ].join(' ')
}

const describeDevice = ({ deviceId, vendor }: GpuStatus['devices'][number]) => (deviceId ? `${vendor} ${deviceId}` : vendor)
/**
 * The table wins over the reported name. An unlisted id with an empty name, such as 0x1234, gives
 * "vendor 0x1234".
 */
const describeVendor = ({ vendor, vendorId }: GraphicsDevice) => VENDORS[vendorId] ?? (vendor || `vendor 0x${vendorId.toString(16)}`)
