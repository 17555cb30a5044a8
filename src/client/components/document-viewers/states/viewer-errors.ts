import { createContext } from 'react'

/** The engine refused to open a PDF. `reason` is "other" for a fault, and else lies in the file. */
export class PdfOpenError extends Error {
  override readonly name = 'PdfOpenError'
  readonly code: number
  readonly details: string
  readonly reason: string

  constructor({ code, details, reason }: { code: number; details: string; reason: string }) {
    super('This PDF could not be opened.')
    this.code = code
    this.details = details
    this.reason = reason
  }
}

/** A file of drawings whose text is none, or is still being written. */
export class BrokenDrawingError extends Error {
  override readonly name = 'BrokenDrawingError'
  constructor() {
    super('This drawing is incomplete')
  }
}

/** What the viewer around the caller failed with; nothing where it did not. */
export const ViewerErrorContext = createContext<unknown>(undefined)

/** The line under the name of a file that is not shown. */
export function describeViewerError(error?: unknown): string {
  if (error instanceof BrokenDrawingError) return error.message
  return error instanceof PdfOpenError && error.reason === 'password'
    ? 'This PDF is password protected'
    : 'Preview unavailable in Tesselwick'
}

/** What a report of a failed viewer says besides the error; nothing where the file itself explains the failure. */
export function viewerErrorReport(error: unknown): { pdfErrorCode?: number } | undefined {
  if (error instanceof BrokenDrawingError) return undefined
  if (!(error instanceof PdfOpenError)) return {}
  return error.reason === 'other' ? { pdfErrorCode: error.code } : undefined
}
