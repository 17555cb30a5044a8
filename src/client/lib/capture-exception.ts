export type WindowCaptureContext = { handled?: false; mechanism?: string; data?: Record<string, unknown> }

/** Records an error of the window. Never throws. */
export function captureException(error: unknown, context: WindowCaptureContext = {}): void {
  console.error(error, ...(Object.keys(context).length ? [context] : []))
}
