/**
 * Simulates a main process inside a scene's page: modules that import `rpcClient` call the scene's procedures. Call this before you
 * import the components that need it:
 *
 *     serveInPage({ providerConfig: { add: os.handler(() => {}) } })
 *     const { AddProviderForm } = await import('./add-provider-form.tsx')
 */
import { RPCHandler, type MinimalWebsocket } from '@orpc/server/websocket'
import { LINK_NAME } from '@tesselwick/desktop/page/link.ts'
import { takenIn } from '../../../../shared/port-pace.ts'

type Procedures = ConstructorParameters<typeof RPCHandler<object>>[0]

export function serveInPage(procedures: Procedures): void {
  const handler = new RPCHandler<object>(procedures)

  class PageSocket extends EventTarget {
    readyState = 1
    far: PageSocket | undefined
    constructor(far?: PageSocket | string) {
      super()
      if (far instanceof PageSocket) {
        this.far = far
        return
      }
      this.far = new PageSocket(this)
      handler.upgrade(this.far as unknown as MinimalWebsocket, { context: {} })
    }
    send(data: unknown) {
      // Scene procedures don't need flow control.
      if (takenIn(data) !== undefined) return
      queueMicrotask(() => this.far?.dispatchEvent(new MessageEvent('message', { data })))
    }
    close() {
      this.readyState = 3
    }
  }
  Object.assign(globalThis, { [LINK_NAME]: { window: 'scene', base: 'http://scene' }, WebSocket: PageSocket })
}
