import { skipToken, useQuery } from '@tanstack/react-query'
import { getComputerFileUrl, getStoryboardUrl } from '../../../../shared/app-files.ts'
import { folderOf, nameOf } from '../../../../shared/host-path.ts'
import { useComputerFolder } from '../../../lib/folders/computer-folder.ts'
import { rpcClient } from '../../../rpc/client.ts'
import { captionsLabel, storyboardTrack, webVttOf } from './track-text.ts'

/** An hour's captions take a tenth of it. */
const MAX_CAPTION_BYTES = 5_000_000

const trackAddress = (text: string) => `data:text/vtt;charset=utf-8,${encodeURIComponent(text)}`

/** The captions in a file beside the video that has its name, such as "film.vtt" or "film.de.srt". */
export function useSiblingCaptions(hostPath: string): { label: string; src: string } | undefined {
  const { data: folder } = useComputerFolder(folderOf(hostPath))
  const files = folder?.kind === 'listing' ? folder.entries : []
  const file = files
    .filter((entry) => entry.kind === 'file' && (entry.size ?? 0) <= MAX_CAPTION_BYTES)
    .map(({ modifiedAt, name, path }) => ({ label: captionsLabel(nameOf(hostPath), name), modifiedAt, name, path }))
    .find(({ label }) => label !== undefined)
  const url = file && getComputerFileUrl({ hostPath: file.path, version: file.modifiedAt })
  const { data } = useQuery({
    queryKey: ['captions', url],
    queryFn: url
      ? async ({ signal }) => {
          const answer = await fetch(url, { signal })
          if (!answer.ok) throw new Error(`The captions were not read: ${answer.status}`)
          const { textToShow } = await import('../../../../shared/file-text.ts')
          return trackAddress(webVttOf(textToShow(new Uint8Array(await answer.arrayBuffer()))))
        }
      : skipToken,
    retry: false,
  })
  return file?.label !== undefined && data ? { label: file.label, src: data } : undefined
}

/** The pictures along the timeline of the version of a video that `src` names, made once somebody asks for them. */
export function useStoryboardTrack(hostPath: string, src: string, isWanted: boolean): string | undefined {
  const options = rpcClient.files.storyboard.queryOptions({ input: isWanted ? { path: hostPath } : skipToken, retry: false })
  const { data } = useQuery({ ...options, queryKey: [...options.queryKey, src] as never })
  return data ? trackAddress(storyboardTrack(data, getStoryboardUrl({ hostPath, version: data.modifiedAt }))) : undefined
}
