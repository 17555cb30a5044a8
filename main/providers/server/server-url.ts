let port: number | undefined
let listenAgain: (() => Promise<void>) | undefined

export function setWorkspaceServerPort(bound: number) {
  port = bound
}

/** Call when the server on that port has closed. Whatever listens there next must not get the app's requests. */
export function forgetWorkspaceServerPort(closed: number) {
  if (port === closed) port = undefined
}

/** The base address of the workspace's loopback server, through which model clients reach their providers. */
export function getWorkspaceServerURL(): string {
  if (port === undefined) throw new Error('The workspace server is not listening')
  return `http://127.0.0.1:${port}`
}

/** Call with what makes the server listen. It settles once that has succeeded or failed. Returns a function that withdraws it. */
export function offerWorkspaceServer(listen: () => Promise<void>): () => void {
  listenAgain = listen
  return () => {
    if (listenAgain === listen) listenAgain = undefined
  }
}

/** Returns the same address, but waits until the server listens. If it couldn't listen before, it tries again. */
export async function reachWorkspaceServer(): Promise<string> {
  if (port === undefined) await listenAgain?.()
  return getWorkspaceServerURL()
}
