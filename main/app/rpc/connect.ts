import { RPCHandler, type MinimalWebsocket } from '@orpc/server/websocket'
import type { Port } from '@tesselwick/desktop/types/bridge.ts'
import type { AppWindow } from '@tesselwick/desktop/types/windows.ts'
import { logger } from '../../base/logger.ts'
import type { ProcedureContext } from '../../base/procedures.ts'
import { notStarted } from '../not-started.ts'
import { router } from './router.ts'

const log = logger.scope('rpc')
const handler = new RPCHandler<ProcedureContext>(router)

/** Opens the router on a window's port. What its procedures know of the window is fixed from here on. */
export function connect(window: AppWindow, port: Port): void {
  port.addEventListener('close', () => log.info(`Window ${window.id}'s RPC port closed`))
  const context: ProcedureContext = { webContentsId: window.id, workspaceConfig: notStarted(), workspaceRef: notStarted() }
  handler.upgrade(port as MinimalWebsocket, { context })
}
