import { useEffect, useState } from 'react'
import { COMPUTER_FILE_REFUSAL_HEADER } from '../../../../shared/app-files.ts'
import { useNearViewport } from '../../../kit/hooks/use-near-viewport.ts'

type FilePresence = {
  isMissing: boolean
  /** There is a folder at the address. */
  isFolder: boolean
  ref: ReturnType<typeof useNearViewport>['ref']
}

/** Whether a file is gone. Checks with a HEAD request once the element with `ref` comes near the view. Only a "not found" counts. */
export function useFilePresence(url: string | undefined): FilePresence {
  const { isNear, ref } = useNearViewport()
  const [found, setFound] = useState<{ isFolder: boolean; url: string }>()
  useEffect(() => {
    if (!isNear || !url) return undefined
    const request = new AbortController()
    fetch(url, { method: 'HEAD', signal: request.signal }).then(
      ({ headers, status }) => {
        if (status === 404) setFound({ isFolder: headers.get(COMPUTER_FILE_REFUSAL_HEADER) === 'folder', url })
      },
      // A request that fails or is aborted says nothing about the file.
      () => {},
    )
    return () => request.abort()
  }, [isNear, url])
  const isNoFile = url !== undefined && found?.url === url
  return { isFolder: isNoFile && found.isFolder, isMissing: isNoFile && !found.isFolder, ref }
}
