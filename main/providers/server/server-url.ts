let port: number | undefined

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
