import { useEffect, useEffectEvent, useState } from 'react'
import { COMPUTER_FILE_REFUSAL_HEADER, getComputerFileUrl } from '../../../../shared/app-files.ts'
import { nameOf } from '../../../../shared/host-path.ts'
import { toast } from '../../../components/ui/toast/index.ts'

/** Who keeps the app out: the operating system, or the rights of the person's account. */
export type FileRefusal = 'account' | 'system'

export type FileAnswer = { kind: 'readable' } | { kind: 'refused'; reason: FileRefusal } | { kind: 'private' }

/** What the answer for a file's first byte says of the file. */
export function fileAnswerOf({ headers, status }: Pick<Response, 'headers' | 'status'>): FileAnswer {
  if (status !== 403) return { kind: 'readable' }
  const reason = headers.get(COMPUTER_FILE_REFUSAL_HEADER)
  return reason === 'account' || reason === 'system' ? { kind: 'refused', reason } : { kind: 'private' }
}

/** Asks for a file's first byte when it is opened. One that the person can't have here is told of and put away. */
export function useOpenFileCheck(hostPath: string | undefined, putAway: () => void): FileRefusal | undefined {
  const [refusal, setRefusal] = useState<{ hostPath: string; reason: FileRefusal }>()
  const told = useEffectEvent((file: string, answer: FileAnswer) => {
    setRefusal(answer.kind === 'refused' ? { hostPath: file, reason: answer.reason } : undefined)
    if (answer.kind === 'private') {
      toast(`Tesselwick keeps “${nameOf(file)}” private`, {
        description: 'It’s part of Tesselwick’s own data, so you can’t open it here.',
      })
      putAway()
    }
  })
  useEffect(() => {
    if (hostPath === undefined) return undefined
    const left = new AbortController()
    fetch(getComputerFileUrl({ hostPath, version: Date.now() }), { headers: { Range: 'bytes=0-0' }, signal: left.signal }).then(
      (response) => {
        void response.body?.cancel()
        if (!left.signal.aborted) told(hostPath, fileAnswerOf(response))
      },
      // Without an answer the viewer tells by itself what it could read.
      () => undefined,
    )
    return () => left.abort()
  }, [hostPath])
  return refusal?.hostPath === hostPath ? refusal?.reason : undefined
}
