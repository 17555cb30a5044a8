import { keepPreviousData, useQuery } from '@tanstack/react-query'
import { Alert, AlertDescription, AlertTitle } from '../../ui/alert.tsx'

/** A file's text as it is shown. A new version of the file is a new address; until its text is there, the last one stays. */
export function useFileText({ url }: { url: string }) {
  return useQuery({
    queryKey: ['file-text', url],
    placeholderData: keepPreviousData,
    retry: false,
    async queryFn({ signal }) {
      const response = await fetch(url, { signal })
      if (!response.ok) throw new Error(`Failed to fetch file: ${response.statusText}`)
      // It knows the alphabets of half the world, which few windows ever need.
      const { textToShow } = await import('../../../../shared/file-text.ts')
      return textToShow(new Uint8Array(await response.arrayBuffer()))
    },
  })
}

export const FileTextError = ({ error }: { error: unknown }) => (
  <div className="grid size-full place-items-center p-6">
    <Alert className="max-w-120" variant="destructive">
      <AlertTitle>Failed to load file</AlertTitle>
      <AlertDescription>{error instanceof Error ? error.message : 'An unknown error occurred'}</AlertDescription>
    </Alert>
  </div>
)
