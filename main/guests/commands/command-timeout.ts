/** A page didn't handle a command in time. This is a state of the page, not a fault to report. */
export class CdpCommandTimeoutError extends Error {
  override name = 'CdpCommandTimeoutError'
  readonly method: string
  constructor(method: string, message: string) {
    super(`CDP command timed out: ${method}. ${message}`)
    this.method = method
  }
}
