import { useEffect, useState } from 'react'
import { COMPUTER_FILE_REFUSAL_HEADER, getComputerFileUrl } from '../../../../shared/app-files.ts'

/** Who keeps the app out: the operating system, or the rights of the person's account. */
export type FileRefusal = 'account' | 'system'

type FileAnswer = { kind: 'readable' } | { kind: 'refused'; reason: FileRefusal } | { kind: 'private' }

/** What the answer for a file's first byte says of the file. */
export function fileAnswerOf({ headers, status }: Pick<Response, 'headers' | 'status'>): FileAnswer {
  if (status !== 403) return { kind: 'readable' }
  const reason = headers.get(COMPUTER_FILE_REFUSAL_HEADER)
  return reason === 'account' || reason === 'system' ? { kind: 'refused', reason } : { kind: 'private' }
}

/** Asks for a file's first byte when it is opened; nothing until that is answered. */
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
      // Without an answer the viewer tells by itself what it could read.
      () => tell({ kind: 'readable' }),
    )
    return () => left.abort()
  }, [hostPath])
  return told?.hostPath === hostPath ? told.answer : undefined
}
