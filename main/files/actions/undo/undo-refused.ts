/** An undo that was refused. The message is for the person. If it was refused `for good`, it can never be done. */
export class UndoRefusedError extends Error {
  override readonly name = 'UndoRefusedError'
  /** The thing has changed since. If false, the person can clear the way and try again. */
  readonly permanent: boolean

  constructor(message: string, lasts: 'for now' | 'for good', cause?: unknown) {
    super(message, { cause })
    this.permanent = lasts === 'for good'
  }
}
