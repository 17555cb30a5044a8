import { skipToken, useQuery } from '@tanstack/react-query'
import { getComputerFileUrl, getStoryboardUrl } from '../../../../shared/app-files.ts'
import { folderOf, nameOf } from '../../../../shared/host-path.ts'
import { useComputerFolder } from '../../../lib/folders/computer-folder.ts'
import { rpcClient } from '../../../rpc/client.ts'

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

/** What a file's captions are called, if it holds those of the video. */
export function captionsLabel(video: string, file: string): string | undefined {
  const stem = video.replace(/\.[^.]*$/, '')
  const rest = file.toLowerCase().startsWith(stem.toLowerCase()) ? file.slice(stem.length) : ''
  const language = /^(?:\.([a-z]{2,3}(?:-[a-z0-9]+)*))?\.(?:srt|vtt)$/i.exec(rest)
  if (!language) return undefined
  if (!language[1]) return 'Captions'
  try {
    return new Intl.DisplayNames(undefined, { type: 'language' }).of(language[1]) ?? language[1]
  } catch {
    // Not the name of a language.
    return language[1]
  }
}

/** Captions as players read them. The older form writes its times with a comma. */
export function webVttOf(text: string): string {
  const lines = text.replace(/^\uFEFF/, '').replaceAll(/\r\n?/g, '\n')
  if (lines.startsWith('WEBVTT')) return lines
  return `WEBVTT\n\n${lines.replaceAll(/(\d\d:\d\d:\d\d),(\d{3})/g, '$1.$2')}`
}

/** The pictures along a video's timeline, made once somebody asks for them. */
export function useStoryboardTrack(hostPath: string, isWanted: boolean): string | undefined {
  const { data } = useQuery(rpcClient.files.storyboard.queryOptions({ input: isWanted ? { path: hostPath } : skipToken, retry: false }))
  return data ? trackAddress(storyboardTrack(data, getStoryboardUrl({ hostPath, version: data.modifiedAt }))) : undefined
}

type Storyboard = { columns: number; count: number; frameHeight: number; frameWidth: number; interval: number }

/** One cue for each frame, with its place on the sheet. */
export function storyboardTrack({ columns, count, frameHeight, frameWidth, interval }: Storyboard, sheet: string): string {
  const cues = Array.from({ length: count }, (_, index) => {
    const place = [(index % columns) * frameWidth, Math.floor(index / columns) * frameHeight, frameWidth, frameHeight]
    return `${clock(index * interval)} --> ${clock((index + 1) * interval)}\n${sheet}#xywh=${place.join(',')}`
  })
  return ['WEBVTT', ...cues].join('\n\n')
}

const clock = (seconds: number) => {
  const two = (value: number) => String(Math.floor(value)).padStart(2, '0')
  return `${two(seconds / 3600)}:${two((seconds / 60) % 60)}:${two(seconds % 60)}.${String(Math.floor((seconds % 1) * 1000)).padStart(3, '0')}`
}
