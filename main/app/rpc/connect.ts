import { ORPCError } from '@orpc/server'
import { RPCHandler } from '@orpc/server/websocket'
import type { Port } from '@tesselwick/desktop/types/bridge.ts'
import type { AppWindow } from '@tesselwick/desktop/types/windows.ts'
import { captureServerException } from '../../base/capture-exception.ts'
import { logger } from '../../base/logger.ts'
import type { ProcedureContext } from '../../base/procedures.ts'
import { breadcrumbRPC } from '../../diagnostics/logging/breadcrumbs.ts'
import { notStarted } from '../not-started.ts'
import { getWorkspaceRun, hasWorkspaceRun } from '../workspaces/run.ts'
import { pacedPort } from './paced-port.ts'
import { meterRPCPayloads } from './payload-meter.ts'
import { recordProcedure } from './recorded-actions.ts'
import { router } from './router.ts'
import { runningProcedures } from './running-procedures.ts'

const log = logger.scope('rpc')
let hasAnswered = false
const answered = Promise.withResolvers<void>()
/** Settles with the first answer that a window got: it is up, and has what it needs. */
export const firstAnswer: Promise<void> = answered.promise
const handler = new RPCHandler<ProcedureContext>(router, {
  clientInterceptors: [
    (call) => runningProcedures.track({ path: call.path, next: async () => call.next() }),
    (call) => breadcrumbRPC({ path: call.path, next: async () => call.next() }),
    async (call) => {
      const output: unknown = await call.next().catch((error: unknown) => {
        // A window is told nothing of a fault of ours but that there was one.
        if (!(error instanceof ORPCError) && !call.signal?.aborted)
          captureServerException(error, { area: 'rpc', rpcPath: call.path.join('.') })
        throw error
      })
      // The start as a person knows it.
      if (!hasAnswered) logger.scope('boot').info(`First procedure answered after ${Math.round(performance.now())} ms`)
      hasAnswered = true
      answered.resolve()
      recordProcedure(call.path.join('.'), call.input, output)
      return output
    },
  ],
})

/**
 * Opens the router on a window's port. What its procedures know of the workspace is fixed from here on: a window that connected
 * before the workspace started is refused by those that need it, until its page connects again.
 */
export function connect(window: AppWindow, port: Port): void {
  const run = hasWorkspaceRun() ? getWorkspaceRun() : undefined
  const { workspaceConfig, workspaceRef } =
    run?.kind === 'started'
      ? run
      : { workspaceConfig: notStarted<ProcedureContext['workspaceConfig']>(), workspaceRef: notStarted<ProcedureContext['workspaceRef']>() }
  meterRPCPayloads(port, window.id)
  port.addEventListener('close', () => log.info(`Window ${window.id}'s RPC port closed`))
  handler.upgrade(pacedPort(port), { context: { webContentsId: window.id, workspaceConfig, workspaceRef } })
}
