import { createORPCClient } from '@orpc/client'
import { RPCLink } from '@orpc/client/websocket'
import type { RouterClient } from '@orpc/server'
import { createTanstackQueryUtils } from '@orpc/tanstack-query'
import { openPort } from '@tesselwick/desktop/page/port.ts'
import type { Router } from '../../../main/app/rpc/router.ts'
import { captureException } from '../lib/capture-exception.ts'
import { answerClosedPort } from './closed-port.ts'

const port = openPort()
port.addEventListener('close', () =>
  answerClosedPort({ storage: sessionStorage, now: Date.now, reload: () => location.reload(), capture: captureException }),
)

/**
 * The main process's procedures: `rpcClient.utils.displayProtocol.call()` asks directly, `.queryOptions()` and
 * `.mutationOptions()` are for the query cache, `liveOptions` below for procedures that stream.
 */
export const rpcClient = createTanstackQueryUtils(createORPCClient<RouterClient<Router>>(new RPCLink({ websocket: port })))

/** `liveOptions(rpcClient.utils.live.windowState)()`: a query that always holds the latest value of a procedure that streams. */
export const liveOptions = <Options>(procedure: { experimental_liveOptions: Options }): Options => procedure.experimental_liveOptions
