import type { DesktopErrorKind } from './types/desktop.ts'

/** Why the desktop didn't start. `message` is a sentence for the person. */
export class DesktopError extends Error {
  override name = 'DesktopError'
  readonly kind: DesktopErrorKind

  constructor(kind: DesktopErrorKind, message: string, options?: ErrorOptions) {
    super(message, options)
    this.kind = kind
  }
}
