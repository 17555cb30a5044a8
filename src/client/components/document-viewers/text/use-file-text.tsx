import { keepPreviousData, useQuery } from '@tanstack/react-query'
import { ReadOnlyNote } from '../states/editor-notes.tsx'
import { Alert, AlertDescription, AlertTitle } from '../../ui/alert.tsx'
import { readFile, textOf } from './text-of.ts'

type AskedText = {
  /** A longer text is read a little beyond this, and no further. */
  mostChars?: number
  url: string
}

/** A file's text as it is shown. A new version of the file is a new address; until its text is there, the last one stays. */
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
  return textOf(await readFile(response, mostChars))
}

/** As much as a glance shows: the window would stand still while it lays a longer text out. */
export const GLANCE_CHARS = 1_000_000
export const HowItBegins = () => <ReadOnlyNote>This file is very long, so only its beginning is shown.</ReadOnlyNote>

export const FileTextError = ({ error }: { error: unknown }) => (
  <div className="grid size-full place-items-center p-6">
    <Alert className="max-w-120" variant="destructive">
      <AlertTitle>Failed to load file</AlertTitle>
      <AlertDescription>{error instanceof Error ? error.message : 'An unknown error occurred'}</AlertDescription>
    </Alert>
  </div>
)
