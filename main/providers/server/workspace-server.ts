import type { Server } from 'node:http'
import { serve } from '@hono/node-server'
import { Hono } from 'hono'
import { fromCallback, type AnyActorRef } from 'xstate'
import type { WorkspaceConfig } from '../../base/workspace-config.ts'
import { AI_GATEWAY_API_PATH, gatewayContext, type GatewayEnv } from './gateway-context.ts'
import { createLoopbackGuard } from './guards.ts'
import { listenWithPortFallback } from '../../base/listen-with-port-fallback.ts'
import { forgetWorkspaceServerPort, offerWorkspaceServer, setWorkspaceServerPort } from './server-url.ts'

const DEFAULT_APPS_SERVER_PORT = 17_180

export type WorkspaceServerInput = {
  /** The routes below the gateway's path. */
  aiGatewayApp: Hono<GatewayEnv>
  parentRef: Pick<AnyActorRef, 'send'>
  workspaceConfig: WorkspaceConfig
  /** Adds the bridge to browser pages to the server's upgrades. Returns a function that closes its connections. */
  setupBridge?: (server: Server) => () => void
}
export type WorkspaceServerReport = { type: 'workspaceServer.started'; port: number } | { type: 'workspaceServer.error'; error: Error }

/** Runs the workspace's loopback server for as long as the actor exists. */
export const workspaceServerLogic = fromCallback<{ type: string }, WorkspaceServerInput>(({ input }) => {
  const { aiGatewayApp, parentRef, workspaceConfig, setupBridge } = input
  const report = (event: WorkspaceServerReport) => parentRef.send(event)

  const app = new Hono<GatewayEnv>()
  // Hono runs handlers in the order they were added, so the guard has to precede the routes.
  app.use(createLoopbackGuard())
  const values = Object.entries(gatewayContext(workspaceConfig))
  app.use(`${AI_GATEWAY_API_PATH}/*`, (context, next) => {
    for (const [name, value] of values) context.set(name as keyof GatewayEnv['Variables'], value as never)
    return next()
  })
  app.route('/', aiGatewayApp)

  let isStopped = false
  let stop = () => {}
  const serveOn = (port: number) => serve({ fetch: app.fetch, hostname: '127.0.0.1', port, overrideGlobalObjects: false }) as Server

  async function listen() {
    try {
      const { port, server } = await listenWithPortFallback({ basePort: DEFAULT_APPS_SERVER_PORT, listen: serveOn, orAny: true })
      let endBridge: (() => void) | undefined
      stop = () => {
        // The port is forgotten first, so that no new request is sent to a server that is closing.
        forgetWorkspaceServerPort(port)
        endBridge?.()
        server.close()
        server.closeAllConnections()
      }
      // The actor was stopped while the port was being opened. Its cleanup ran the empty `stop`,
      // so the server has to be closed here.
      if (isStopped) return stop()
      setWorkspaceServerPort(port)
      server.on('error', (cause) => workspaceConfig.captureException(new Error('Workspace server error', { cause })))
      endBridge = setupBridge?.(server)
      report({ type: 'workspaceServer.started', port })
    } catch (cause) {
      if (!isStopped) report({ type: 'workspaceServer.error', error: new Error('Failed to start the workspace server', { cause }) })
    }
  }
  let listening: Promise<void> | undefined
  // Callers during an attempt share its promise, so no second server is opened. Once it settles,
  // the next call may try again.
  const listenOnce = () =>
    (listening ??= listen().finally(() => {
      listening = undefined
    }))
  const withdraw = offerWorkspaceServer(listenOnce)
  void listenOnce()
  return () => {
    isStopped = true
    withdraw()
    stop()
  }
})
