import type { CaptureKind, PageCapture } from '../../../src/shared/browser/captures.ts'

/** The system's permission for a device, and how to have it ask the person. */
type SystemDevice = { status: () => string; request: () => Promise<unknown> }
type SystemDevices = { microphone?: SystemDevice; camera?: SystemDevice }

const DEVICES = { audio: 'microphone', video: 'camera' } as const

/** The first of the devices that macOS denies the app. On other systems the browser handles this. Simulated devices need no permission. */
export async function systemRefusal(
  types: Iterable<CaptureKind>,
  { devices, isFake, platform }: { devices: SystemDevices; isFake: boolean; platform: NodeJS.Platform },
): Promise<PageCapture['system']> {
  if (platform !== 'darwin' || isFake) return null
  for (const type of types) {
    const device = devices[DEVICES[type]]
    // The permission can't be read, so the browser's own refusal stands.
    if (!device) continue
    if (device.status() === 'not-determined') await device.request()
    if (device.status() !== 'granted') return DEVICES[type]
  }
  return null
}
