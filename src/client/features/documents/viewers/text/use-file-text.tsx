import { keepPreviousData, useQuery } from '@tanstack/react-query'
import { ReadOnlyNote } from '../states/editor-notes.tsx'
import { Alert, AlertDescription, AlertTitle } from '../../../../kit/ui/alert.tsx'
import { readFile, decodedText } from './text-of.ts'

type AskedText = {
  /** Reading a longer text stops a little beyond this. */
  mostChars?: number
  url: string
}

/**
 * The text of a file, ready to be shown. Each version of the file has its own address, and the previous text stays until the next one has
 * loaded.
 */
export const useFileText = (asked: AskedText) =>
  useQuery({
    queryKey: ['file-text', asked.url],
    placeholderData: keepPreviousData,
    retry: false,
    queryFn: ({ signal }) => readFileText({ ...asked, signal }),
  })

export async function readFileText({ mostChars, signal, url }: AskedText & { signal?: AbortSignal }): Promise<string> {
  const response = await fetch(url, { ...(signal && { signal }) })
  if (!response.ok) throw new Error(`Failed to fetch file: ${response.statusText}`)
  return decodedText(await readFile(response, mostChars))
}

/** How much a glance at a file shows. Laying out a longer text would freeze the window. */
export const GLANCE_CHARS = 1_000_000
export const HowItBegins = () => <ReadOnlyNote>This file is very long, so only its beginning is shown.</ReadOnlyNote>

export const FileTextError = ({ error }: { error: unknown }) => (
  <div className="grid size-full place-items-center p-6">
    <Alert className="max-w-120" variant="destructive">
      <AlertTitle>Couldn’t load the file</AlertTitle>
      <AlertDescription>{error instanceof Error ? error.message : 'An unknown error occurred'}</AlertDescription>
    </Alert>
  </div>
)
