import type { CaptureKind, PageCapture } from '../../../src/shared/browser/captures.ts'

/** What the system says of a device, and how it is made to ask the person. */
type SystemDevice = { status: () => string; request: () => Promise<unknown> }
type SystemDevices = { microphone?: SystemDevice; camera?: SystemDevice }

const DEVICES = { audio: 'microphone', video: 'camera' } as const

/** The first of the devices that a Mac does not let the app have. Other systems leave that to the browser, and a played device needs no leave. */
export async function systemRefusal(
  types: Iterable<CaptureKind>,
  { devices, isFake, platform }: { devices: SystemDevices; isFake: boolean; platform: NodeJS.Platform },
): Promise<PageCapture['system']> {
  if (platform !== 'darwin' || isFake) return null
  for (const type of types) {
    const device = devices[DEVICES[type]]
    // Nobody can tell: the browser's own refusal stands.
    if (!device) continue
    if (device.status() === 'not-determined') await device.request()
    if (device.status() !== 'granted') return DEVICES[type]
  }
  return null
}
