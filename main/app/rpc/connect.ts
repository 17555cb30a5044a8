import { ORPCError } from '@orpc/server'
import { RPCHandler } from '@orpc/server/websocket'
import type { Port } from '@tesselwick/desktop/types/bridge.ts'
import type { AppWindow } from '@tesselwick/desktop/types/windows.ts'
import { captureServerException } from '../../base/capture-exception.ts'
import { logger } from '../../base/logger.ts'
import type { ProcedureContext } from '../../base/procedures.ts'
import { breadcrumbRPC } from '../../diagnostics/logging/breadcrumbs.ts'
import { notStarted } from '../not-started.ts'
import { getWorkspaceRun, hasWorkspaceRun, type StartedRun } from '../workspaces/run.ts'
import { pacedPort } from './paced-port.ts'
import { meterRPCPayloads } from './payload-meter.ts'
import { recordProcedure } from './recorded-actions.ts'
import { router } from './router.ts'
import { runningProcedures } from './running-procedures.ts'

const log = logger.scope('rpc')
let hasAnswered = false
const answered = Promise.withResolvers<void>()
/** Settles when a window first gets an answer, which means that it is running and has what it needs. */
export const firstAnswer: Promise<void> = answered.promise
const handler = new RPCHandler<ProcedureContext>(router, {
  clientInterceptors: [
    (call) => runningProcedures.track({ path: call.path, next: async () => call.next() }),
    (call) => breadcrumbRPC({ path: call.path, next: async () => call.next() }),
    async (call) => {
      const output: unknown = await call.next().catch((error: unknown) => {
        // Windows learn only that something went wrong, not what.
        if (!(error instanceof ORPCError) && !call.signal?.aborted)
          captureServerException(error, { area: 'rpc', rpcPath: call.path.join('.') })
        throw error
      })
      // This is when the app has started from a person's point of view.
      if (!hasAnswered) logger.scope('boot').info(`First procedure answered after ${Math.round(performance.now())} ms`)
      hasAnswered = true
      answered.resolve()
      recordProcedure(call.path.join('.'), call.input, output)
      return output
    },
  ],
})

/** Connects the router to a window's port. Procedures that need the workspace refuse calls until it has started. */
export function connect(window: AppWindow, port: Port): void {
  meterRPCPayloads(port, window.id)
  port.addEventListener('close', () => log.info(`Window ${window.id}'s RPC port closed`))
  handler.upgrade(pacedPort(port), {
    context: {
      webContentsId: window.id,
      get workspaceConfig() {
        return startedRun()?.workspaceConfig ?? notStarted()
      },
      get workspaceRef() {
        return startedRun()?.workspaceRef ?? notStarted()
      },
    },
  })
}

function startedRun(): StartedRun | undefined {
  const run = hasWorkspaceRun() ? getWorkspaceRun() : undefined
  return run?.kind === 'started' ? run : undefined
}
