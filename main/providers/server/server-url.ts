let port: number | undefined

export function setWorkspaceServerPort(bound: number | undefined) {
  port = bound
}

/** The base address of the workspace's loopback server, below which model clients reach their providers. */
export function getWorkspaceServerURL(): string {
  if (port === undefined) throw new Error('The workspace server is not listening')
  return `http://127.0.0.1:${port}`
}
