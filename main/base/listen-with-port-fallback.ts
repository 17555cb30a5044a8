import { once } from 'node:events'
import type { AddressInfo, Server } from 'node:net'

const DEFAULT_ATTEMPTS = 100

/**
 * Listens on the first free port from `basePort` on. If none of them is free and `orAny` is set, takes whichever port the system gives. It
 * tries to bind each port instead of checking first, because two launches that check at the same time would both find the same port free.
 */
export async function listenWithPortFallback<Listening extends Pick<Server, 'address' | 'off' | 'once'>>({
  attempts = DEFAULT_ATTEMPTS,
  basePort,
  listen,
  orAny = false,
}: {
  attempts?: number
  basePort: number
  listen: (port: number) => Listening
  orAny?: boolean
}): Promise<{ port: number; server: Listening }> {
  const lastPort = basePort + attempts - 1
  const ports = Array.from({ length: attempts }, (_, index) => basePort + index)
  for (const port of orAny ? [...ports, 0] : ports) {
    const server = listen(port)
    try {
      await once(server as unknown as Server, 'listening')
      return { port: (server.address() as AddressInfo).port, server }
    } catch (error) {
      if (!(error instanceof Error)) throw new Error(`Failed to listen on port ${port}`, { cause: error })
      if (!isPortTaken(error)) throw error
    }
  }
  throw new Error(`No port free between ${basePort} and ${lastPort}`)
}

/** Windows returns EACCES for ports that it reserves. */
function isPortTaken({ code }: NodeJS.ErrnoException) {
  return code === 'EADDRINUSE' || (code === 'EACCES' && process.platform === 'win32')
}
