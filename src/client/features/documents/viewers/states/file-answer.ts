import { useEffect, useState } from 'react'
import { COMPUTER_FILE_REFUSAL_HEADER, getComputerFileUrl } from '../../../../../shared/app-files.ts'

/** What denies access to a file: the operating system's privacy settings, or the permissions of the person's account. */
export type FileRefusal = 'account' | 'system'

type FileAnswer = { kind: 'readable' } | { kind: 'refused'; reason: FileRefusal } | { kind: 'private' }

/** Reads from the response for a file's first byte whether the file can be read. */
export function fileAnswerOf({ headers, status }: Pick<Response, 'headers' | 'status'>): FileAnswer {
  if (status !== 403) return { kind: 'readable' }
  const reason = headers.get(COMPUTER_FILE_REFUSAL_HEADER)
  return reason === 'account' || reason === 'system' ? { kind: 'refused', reason } : { kind: 'private' }
}

/** Requests a file's first byte when it is opened. Returns undefined until the response arrives. */
export function useFileAnswer(hostPath: string): FileAnswer | undefined {
  const [told, setTold] = useState<{ hostPath: string; answer: FileAnswer }>()
  useEffect(() => {
    const left = new AbortController()
    const tell = (answer: FileAnswer) => {
      if (!left.signal.aborted) setTold({ hostPath, answer })
    }
    fetch(getComputerFileUrl({ hostPath, version: Date.now() }), { headers: { Range: 'bytes=0-0' }, signal: left.signal }).then(
      (response) => {
        void response.body?.cancel()
        tell(fileAnswerOf(response))
      },
      // If the request fails, let the viewer itself find out whether it can read the file.
      () => tell({ kind: 'readable' }),
    )
    return () => left.abort()
  }, [hostPath])
  return told?.hostPath === hostPath ? told.answer : undefined
}
