import { createContext } from 'react'

/** The engine couldn't open a PDF. With `reason` "other" the engine is at fault, otherwise the file is. */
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

/** The text of a drawing file isn't a drawing, or is still being written. */
export class BrokenDrawingError extends Error {
  override readonly name = 'BrokenDrawingError'
  constructor() {
    super('This drawing is incomplete')
  }
}

/** The error of the viewer around the caller, or undefined if it hasn't failed. */
export const ViewerErrorContext = createContext<unknown>(undefined)

/** The line under the name of a file that can't be shown. */
export function describeViewerError(error?: unknown): string {
  if (error instanceof BrokenDrawingError) return error.message
  return error instanceof PdfOpenError && error.reason === 'password'
    ? 'This PDF is password protected'
    : 'Preview unavailable in Tesselwick'
}

/**
 * What to add to the error report of a failed viewer. Returns undefined if the file itself explains the failure, which then needs no
 * report.
 */
export function viewerErrorReport(error: unknown): { pdfErrorCode?: number } | undefined {
  if (error instanceof BrokenDrawingError) return undefined
  if (!(error instanceof PdfOpenError)) return {}
  return error.reason === 'other' ? { pdfErrorCode: error.code } : undefined
}
