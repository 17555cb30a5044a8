let port: number | undefined

export function setWorkspaceServerPort(bound: number) {
  port = bound
}

/** The server on that port is closed: whoever listens there next must get no request of ours. */
export function forgetWorkspaceServerPort(closed: number) {
  if (port === closed) port = undefined
}

/** The base address of the workspace's loopback server, below which model clients reach their providers. */
export function getWorkspaceServerURL(): string {
  if (port === undefined) throw new Error('The workspace server is not listening')
  return `http://127.0.0.1:${port}`
}
