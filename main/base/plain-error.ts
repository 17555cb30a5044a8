/** An error whose message is a whole sentence that the person understands. */
export class PlainError extends Error {
  override readonly name = 'PlainError'
}
