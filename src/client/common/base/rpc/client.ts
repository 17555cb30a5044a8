import { createORPCClient, isDefinedError } from '@orpc/client'
import type { RouterClient } from '@orpc/server'
import { createTanstackQueryUtils } from '@orpc/tanstack-query'
import { openPort } from '@tesselwick/desktop/page/port.ts'
import type { Router } from '../../../../../main/app/rpc/router.ts'
import { TAKEN_STEP, takenMessage } from '../../../../shared/port-pace.ts'
import { captureException } from '../capture.ts'
import { answerClosedPort } from './closed-port.ts'
import { createLink, keepingNamespaces } from './link.ts'

/** The bridge has opened a port in advance, which may have closed since. */
const { procedurePort: early } = globalThis as { procedurePort?: WebSocket }
const port = early && early.readyState <= early.OPEN ? early : openPort()
// Report how many messages were received, so that the main process pauses its streams while this page is blocked.
let taken = 0
const tellTaken = () => port.send(takenMessage(taken))
if (port.readyState === port.OPEN) tellTaken()
else port.addEventListener('open', tellTaken)
port.addEventListener('message', () => {
  if (++taken % TAKEN_STEP === 0) tellTaken()
})
const lost = Promise.withResolvers<void>()
port.addEventListener('close', () =>
  answerClosedPort({
    storage: sessionStorage,
    now: Date.now,
    reload: () => location.reload(),
    stay(error) {
      captureException(error)
      lost.resolve()
    },
  }),
)

/** Settles if the window continues without a connection. Its calls are then never answered until the person reloads it. */
export const connectionLost: Promise<void> = lost.promise

/** For procedures that need the network. These queries wait while the computer is offline. */
const REMOTE = { queryOptions: { networkMode: 'online' } } as const
const RELEASES_RETRIES = 3
const RELEASES = {
  queryOptions: {
    ...REMOTE.queryOptions,
    retry: (failures: number, error: Error) => failures < RELEASES_RETRIES && !isDefinedError(error),
  },
}

/**
 * The main process's procedures. `rpcClient.utils.displayProtocol.call()` calls one directly. `.queryOptions()` and `.mutationOptions()`
 * are for the query cache, `liveOptions` below for procedures that stream.
 */
export const rpcClient = keepingNamespaces(
  createTanstackQueryUtils(createORPCClient<RouterClient<Router>>(createLink(port)), {
    experimental_defaults: {
      browser: { searchSuggestions: REMOTE },
      providerConfig: { credits: REMOTE },
      releases: { list: RELEASES, notesFor: REMOTE },
    },
  }),
)

/** `liveOptions(rpcClient.utils.live.windowState)()`: a query that always holds the latest value of a procedure that streams. */
export const liveOptions = <Options>(procedure: { experimental_liveOptions: Options }): Options => procedure.experimental_liveOptions
