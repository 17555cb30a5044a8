import { useEffect, useEffectEvent } from 'react'
import { nameOf } from '../../../../shared/host-path.ts'
import { useFileAnswer, type FileRefusal } from '../../../components/document-viewers/states/file-answer.ts'
import { toast } from '../../../components/ui/toast/index.ts'

/** Why an open file can't be read, if it can't. One that the person can't have here at all is told of and put away. */
export function useOpenFileCheck(hostPath: string, putAway: () => void): FileRefusal | undefined {
  const answer = useFileAnswer(hostPath)
  const isPrivate = answer?.kind === 'private'
  const tellPrivate = useEffectEvent(() => {
    toast(`Tesselwick keeps “${nameOf(hostPath)}” private`, {
      description: 'It’s part of Tesselwick’s own data, so you can’t open it here.',
    })
    putAway()
  })
  useEffect(() => {
    if (isPrivate) tellPrivate()
  }, [isPrivate, hostPath])
  return answer?.kind === 'refused' ? answer.reason : undefined
}
