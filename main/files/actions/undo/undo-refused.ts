/** An undo that will not act; its message is for the person. What is refused `for good` can never be taken back. */
export class UndoRefusedError extends Error {
  override readonly name = 'UndoRefusedError'
  /** What it made has changed. Otherwise the person can clear the way and try again. */
  readonly permanent: boolean

  constructor(message: string, lasts: 'for now' | 'for good') {
    super(message)
    this.permanent = lasts === 'for good'
  }
}
