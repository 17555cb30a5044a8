import type { Health } from '../types/health.ts'
import { readStack } from './page-stack.ts'
import type { Session } from './pipe.ts'
import type { OwnWindow } from './app-window.ts'

export function createHealth(browser: Session, windowOf: (id: string) => OwnWindow | undefined): Health {
  return {
    async processes() {
      const { processInfo } = await browser.send('SystemInfo.getProcessInfo')
      return processInfo.map(({ id, type, cpuTime }) => ({ pid: id, kind: type, cpuSeconds: cpuTime }))
    },
    async graphics() {
      const { gpu } = await browser.send('SystemInfo.getInfo')
      const [device] = gpu.devices
      const features = (gpu.featureStatus ?? {}) as Record<string, string>
      return {
        isAccelerated: features.gpu_compositing === 'enabled',
        device: device?.deviceString || device?.vendorString || '',
        driver: [device?.driverVendor, device?.driverVersion].filter(Boolean).join(' '),
        features,
      }
    },
    async stackOf(window) {
      const own = windowOf(window.id)
      return own ? readStack(own.session) : ''
    },
  }
}
