import { useQueries } from '@tanstack/react-query'
import { isMessageDocument, parseMessage, type Message } from '@tesselwick/shared/reply-fences/message.ts'

type MessageFile = { message: Message; path: string }

/** Nobody drafts a longer message; a longer text is not fetched for the question whether it is one. */
const LONGEST_MESSAGE = 200_000

/** Those of some Markdown files that hold a message to send, once their texts have come. */
export function useMessageFiles(files: readonly { path: string; url: string }[]): MessageFile[] {
  const texts = useQueries({
    queries: files.map(({ url }) => ({
      queryKey: ['file-text', url],
      queryFn: ({ signal }: { signal: AbortSignal }) => textAt(url, signal),
      refetchOnWindowFocus: false,
      retry: false,
    })),
  })
  return files.flatMap(({ path }, index) => {
    const text = texts[index].data
    return text && isMessageDocument(text) ? { message: parseMessage(text), path } : []
  })
}

/** A file that cannot be had is a file like any other. */
async function textAt(url: string, signal: AbortSignal): Promise<string> {
  const stop = new AbortController()
  const response = await fetch(url, { signal: AbortSignal.any([signal, stop.signal]) })
  if (response.ok && Number(response.headers.get('content-length')) <= LONGEST_MESSAGE) return response.text()
  stop.abort()
  return ''
}
