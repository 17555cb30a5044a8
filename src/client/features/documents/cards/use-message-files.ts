import { useQueries } from '@tanstack/react-query'
import type { Message } from '@tesselwick/shared/reply-fences/message.ts'

type MessageFile = { message: Message; path: string }

/** Nobody drafts longer messages, so longer files aren't loaded to check. */
const LONGEST_MESSAGE = 200_000

/** Returns those of the Markdown files that contain a message to send, once they have been read. */
export function useMessageFiles(files: readonly { path: string; url: string }[]): MessageFile[] {
  const messages = useQueries({
    queries: files.map(({ url }) => ({
      queryKey: ['message-file', url],
      queryFn: ({ signal }: { signal: AbortSignal }) => messageAt(url, signal),
      refetchOnWindowFocus: false,
      retry: false,
    })),
  })
  return files.flatMap(({ path }, index) => {
    const message = messages[index].data
    return message ? { message, path } : []
  })
}

async function messageAt(url: string, signal: AbortSignal): Promise<Message | null> {
  const [text, { isMessageDocument, parseMessage }] = await Promise.all([
    textAt(url, signal),
    import('@tesselwick/shared/reply-fences/message.ts'),
  ])
  return isMessageDocument(text) ? parseMessage(text) : null
}

/** A file that can't be read is shown like any other. */
async function textAt(url: string, signal: AbortSignal): Promise<string> {
  const stop = new AbortController()
  const response = await fetch(url, { signal: AbortSignal.any([signal, stop.signal]) })
  if (response.ok && Number(response.headers.get('content-length') ?? Infinity) <= LONGEST_MESSAGE) return response.text()
  stop.abort()
  return ''
}
