/** A page did not take a command in time: how the page is, not a fault to report. */
export class CdpCommandTimeoutError extends Error {
  override name = 'CdpCommandTimeoutError'
  readonly method: string
  constructor(method: string, message: string) {
    super(`CDP command timed out: ${method}. ${message}`)
    this.method = method
  }
}
