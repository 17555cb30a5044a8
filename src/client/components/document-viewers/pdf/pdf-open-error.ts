import { PdfErrorCode } from '@embedpdf/models'
import { PdfOpenError } from '../states/viewer-errors.ts'

/** What an engine's refusal says about the file. */
export function pdfOpenError({ code = PdfErrorCode.Unknown, message }: { code?: number; message: unknown }): PdfOpenError {
  const details = typeof message === 'string' ? message : JSON.stringify(message)
  return new PdfOpenError({ code, details, reason: reasonOf(code) })
}

function reasonOf(code: number): string {
  if (code === PdfErrorCode.Password) return 'password'
  return code === PdfErrorCode.WrongFormat ? 'not-a-pdf' : 'other'
}
