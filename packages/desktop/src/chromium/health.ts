import type { Health } from '../types/health.ts'
import { readStack } from './page-stack.ts'
import { processOfPage } from './page-process.ts'
import type { Pipe } from './pipe.ts'
import type { OwnWindow } from './app-window.ts'

export function createHealth(pipe: Pipe, windowOf: (id: string) => OwnWindow | undefined): Health {
  const { browser } = pipe
  return {
    async processes() {
      const { processInfo } = await browser.send('SystemInfo.getProcessInfo')
      return processInfo.map(({ id, type, cpuTime }) => ({ pid: id, kind: type, cpuSeconds: cpuTime }))
    },
    async graphics() {
      const { gpu } = await browser.send('SystemInfo.getInfo')
      const { glRenderer } = (gpu.auxAttributes ?? {}) as { glRenderer?: unknown }
      const features = (gpu.featureStatus ?? {}) as Record<string, string>
      return {
        isAccelerated: features.gpu_compositing === 'enabled',
        devices: gpu.devices.map(({ deviceId, deviceString, vendorId, vendorString }) => ({
          vendorId,
          deviceId,
          vendor: vendorString,
          device: deviceString,
        })),
        renderer: typeof glRenderer === 'string' ? glRenderer : '',
        features,
      }
    },
    async processOf(window) {
      const own = windowOf(window.id)
      return own && processOfPage(pipe, own.targetId)
    },
    async stackOf(window) {
      const own = windowOf(window.id)
      return own ? readStack(own.session) : ''
    },
  }
}
